import { ComputerUseMasterSection } from './ComputerUseMasterSection.tsx'
import { ConstitutionViewer } from './ConstitutionViewer.tsx'
import { PolicyList } from './PolicyList.tsx'
import { StandingGrantsList } from './StandingGrantsList.tsx'
import { SystemAgentsSection } from './SystemAgentsSection.tsx'

/** What agents may do without a question, and who of the system's own is at work. */
export function GovernanceTab() {
  return (
    <>
      <SystemAgentsSection />
      <ComputerUseMasterSection />
      <ConstitutionViewer />
      <StandingGrantsList />
      <PolicyList />
    </>
  )
}
