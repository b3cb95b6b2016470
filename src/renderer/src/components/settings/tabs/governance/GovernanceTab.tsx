import { ComputerUseMasterSection } from './ComputerUseMasterSection.tsx'
import { ConstitutionViewer } from './ConstitutionViewer.tsx'
import { PolicyList } from './PolicyList.tsx'
import { StandingGrantsList } from './StandingGrantsList.tsx'
import { SystemAgentsSection } from './SystemAgentsSection.tsx'

/** Settings for what agents may do without asking, and for the system's own agents. */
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
