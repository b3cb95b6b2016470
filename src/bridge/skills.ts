/*
 * Binds each skill operation to a request channel under the `skills:` prefix.
 */
import { request } from './members.ts'

export const skillsLib = {
  search: request('skills:search'),
  detail: request('skills:detail'),
  install: request('skills:install'),
  uninstall: request('skills:uninstall'),
  list: request('skills:list'),
  readFile: request('skills:readFile'),
}
