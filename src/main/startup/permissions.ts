import { session } from 'electron'

/** Pages get the microphone and the camera, and nothing else that a browser could grant. */
export function grantOnlyMedia(): void {
  session.defaultSession.setPermissionRequestHandler((_page, permission, answer) =>
    answer(permission === 'media'),
  )
}
