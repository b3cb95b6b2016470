// This file runs in every test file, except for those of the pages.
import { beforeEach } from 'vitest'
import { forgetScripted } from './scripted.ts'

beforeEach(forgetScripted)
