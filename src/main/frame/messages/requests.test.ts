/*
 * Registers handlers on channels and asks them through `request`, first for successes and then for
 * failures. The tests use different channels, since Electron takes only one handler for each.
 */
import { expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import type { Client } from '../../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { handle, handleOk, handleOr, handleSuccess } from './index.ts'

const client: Client = { id: 'c', name: 'Acme', color: null, notes: null, createdAt: '', archived: false }

test('a channel answers what its handler answers, and says that it went well', async () => {
  handle('clients:list', () => [client])
  // Nothing asks this channel below. The line has to compile, with parameter types that fit the
  // contract.
  handle('projects:getAgentProjects', (_agentId: string, _database?: { path: string }) => [])
  handleOk('clients:create', ({ name }) => ({ client: { ...client, name } }))
  // A handler may return nothing where the answer has only `ok`: spreading undefined adds no
  // field.
  handleOk('clients:update', () => {})
  // The handler's fields are spread after `ok: true`, so its own `ok: false` wins without a throw.
  handleOk('context:set', async () => ({ ok: false, error: 'No such project' }))

  expect(await request('clients:list')).toEqual([client])
  expect(await request('clients:create', { name: 'B' })).toEqual({
    ok: true,
    client: { ...client, name: 'B' },
  })
  expect(await request('clients:update', { id: 'c', updates: {} })).toEqual({ ok: true })
  expect(await request('context:set', 'p')).toEqual({ ok: false, error: 'No such project' })
})

test('a failure is answered in the way of its channel, with a sentence for the user', async () => {
  const log = vi.spyOn(console, 'error')
  const refuse = () => {
    throw new ExplainedError('The name is taken.')
  }
  handle('projects:getProjectAgents', refuse)
  handleOr('projects:list', () => [], refuse)
  handleOr('auth:biometricUnlock', error => ({ ok: false, reason: 'failed', error }), refuse)
  // The handler's promise is awaited inside the `try` of `serve`, so a rejection is answered just
  // as a throw is.
  handleOk('projects:create', async () => refuse())
  handleSuccess('auth:login', refuse)
  handleOk('projects:update', () => {
    throw new Error('row 3 is null')
  })
  handleOk('memory:writeManual', () => {
    throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
  })

  // `handle` passes no `failed`, so `serve` throws the sentence anew and the request rejects.
  await expect(request('projects:getProjectAgents', 'p')).rejects.toThrow('The name is taken.')
  expect(await request('projects:list')).toEqual([])
  const error = 'The name is taken.'
  expect(await request('auth:biometricUnlock')).toEqual({ ok: false, reason: 'failed', error })
  // An empty name gets as far as the handler, because texts are only checked for being too long.
  expect(await request('projects:create', { name: '' })).toEqual({ ok: false, error })
  expect(await request('auth:login', '', '')).toEqual({ success: false, error })

  const broken = await request('projects:update', { id: '', updates: {} })
  expect(broken).toEqual({
    ok: false,
    error: 'DuvevOV could not do this (projects: update). The application log says why.',
  })
  const full = await request('memory:writeManual', { text: '' })
  expect(full).toEqual({ ok: false, error: expect.stringMatching(/^The disk is full/) })
  // The message of an unexpected error belongs in the log, while the page gets the general
  // sentence above.
  expect(log).toHaveBeenCalledWith('[Failed] projects:update:', new Error('row 3 is null'))
})
