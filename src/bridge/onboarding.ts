import { request } from './members.ts'

export const onboarding = {
  getState: request('onboarding:getState'),
  saveProgress: request('onboarding:saveProgress'),
  complete: request('onboarding:complete'),
  reset: request('onboarding:reset'),
}
