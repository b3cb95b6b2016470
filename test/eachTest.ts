// Runs in every test file but those of the pages.
import { beforeEach } from 'vitest'
import { forgetScripted } from './scripted.ts'

beforeEach(forgetScripted)
