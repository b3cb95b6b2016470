import { packedReport, packedRequest, subscription } from './members.ts'

export const player = {
  onRun: subscription('player:run'),
  onStop: subscription('player:stop'),
  checkpoint: packedRequest('player:checkpoint', 'runId', 'label'),
  done: packedReport('player:done', 'runId', 'run'),
}
