import { parentPort } from 'node:worker_threads'
import { startMcp } from '../services/mcp.ts'

// The server runs in a thread of its own, so that only the client's work is measured.
const { address, now } = await startMcp([{ name: 'read' }])
now.admits = { key: 'Key-of-the-bench' }
parentPort?.postMessage(address)
// Keeps the thread alive, which the server alone doesn't do.
parentPort?.on('message', () => {})
