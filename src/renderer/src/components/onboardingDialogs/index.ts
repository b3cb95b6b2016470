export { ChiefOnboarding } from './ChiefOnboarding.tsx'
export { HrOnboarding } from './HrOnboarding.tsx'
export { Introduction } from './Introduction.tsx'
