import { expose } from './expose.ts'
import { page } from './page.ts'

expose('tavik', page)
