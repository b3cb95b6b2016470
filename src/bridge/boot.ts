import { request, standing } from './members.ts'

export const boot = {
  getState: request('boot:getState'),
  onCheck: standing('boot:check'),
  onDone: standing('boot:done'),
  setCascadeEnabled: request('boot:setCascadeEnabled'),
}
