import { parentPort } from 'node:worker_threads'
import { startMcp } from '../services/mcp.ts'

// A server with a thread of its own, so that only the client's work is measured.
const { address, now } = await startMcp([{ name: 'read' }])
now.admits = { key: 'Key-of-the-bench' }
parentPort?.postMessage(address)
// The server alone doesn't keep its thread alive.
parentPort?.on('message', () => {})
