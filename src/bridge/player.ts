import { packedReport, packedRequest, subscription } from './members.ts'

export const player = {
  onRun: subscription('player:run'),
  checkpoint: packedRequest('player:checkpoint', 'runId', 'label'),
  done: packedReport('player:done', 'runId', 'run'),
}
