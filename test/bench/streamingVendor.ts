// Runs in a thread of its own and sends as fast as the other side can read, so that the vendor's work isn't measured.
import { parentPort } from 'node:worker_threads'
import { startVendors } from '../vendors/index.ts'
import { openAIWire } from '../vendors/openai.ts'

const { openai } = await startVendors()
const text = Array.from({ length: 5000 }, (_, index) => ` word${index}`)
const stream = openAIWire.stream({ text }, 'gpt-4o').flat().join('')
openai.on('/chat/completions', () => new Response(stream, { headers: { 'content-type': openAIWire.type } }))
parentPort?.postMessage(openai.baseUrl)
// Keeps the thread alive, which the server alone doesn't do.
parentPort?.on('message', () => {})
