import { expose } from './expose.ts'
import { orb } from './orb.ts'

expose('overlayBridge', orb)
