import '../../frame/storage/testing.ts'

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { dialog } from 'electron'
import { expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { registerAgentHandlers } from './index.ts'

registerAgentHandlers()

test('a chosen picture is copied and read back; no other file is', async () => {
  const choose = vi.spyOn(dialog, 'showOpenDialog')
  choose.mockResolvedValue({ canceled: true, filePaths: [] })
  expect(await request('agent:pickAvatar')).toBeNull()

  for (const [name, type] of [
    ['me.JPG', 'jpeg'],
    ['me.svg', 'svg+xml'],
    ['me.png', 'png'],
  ]) {
    const picture = join(WORKSPACE_DIR, name as string)
    writeFileSync(picture, name as string)
    choose.mockResolvedValue({ canceled: false, filePaths: [picture] })
    const avatar = (await request('agent:pickAvatar')) as string
    const data = `data:image/${type};base64,${btoa(name as string)}`
    expect(await request('agent:readAvatar', avatar)).toBe(data)

    const folder = avatar.slice(0, avatar.lastIndexOf('/'))
    for (const address of [
      `file://${picture}`,
      `${folder}/../../../${name}`,
      folder,
      picture,
      `${avatar}x`,
    ]) {
      expect(await request('agent:readAvatar', address)).toBeNull()
    }
  }
})
