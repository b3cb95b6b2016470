// Runs beside the measurement, and sends as fast as can be read, so that the vendor's own work isn't measured.
import { parentPort } from 'node:worker_threads'
import { startVendors } from '../vendors/index.ts'
import { openAIWire } from '../vendors/openai.ts'

const { openai } = await startVendors()
const text = Array.from({ length: 5000 }, (_, index) => ` word${index}`)
const stream = openAIWire.stream({ text }, 'gpt-4o').flat().join('')
openai.on('/chat/completions', () => new Response(stream, { headers: { 'content-type': openAIWire.type } }))
parentPort?.postMessage(openai.baseUrl)
// The server alone doesn't keep its thread alive.
parentPort?.on('message', () => {})
