import { text } from 'node:stream/consumers'
import { afterAll } from 'vitest'
import { startMac } from '../mac/index.ts'
import { connectCalendar } from '../services/connectCalendar.ts'
import { startGoogle } from '../services/google.ts'
import { serve } from '../services/serve.ts'
import { startSites } from '../sites.ts'
import { perform } from './perform.ts'

const seen: string[] = []
const FORM = `<title>Order</title><p>Three lamps wait for an address.</p><input aria-label="Your name">
<button onclick="fetch('/save', { method: 'POST', body: document.querySelector('input').value })">Save</button>`
const sites = await startSites({
  'news.example': { '/': '<title>News</title><p>Lamps cost 12 today.</p>' },
  localhost: {
    '/order': FORM,
    '/save': async (request, response) => {
      seen.push(`saved for ${await text(request)}`)
      response.end()
    },
  },
})
const found = { type: 'search', web: { results: [{ title: 'News', url: 'http://news.example/' }] } }
const search = await serve(request => {
  seen.push(request.url)
  return Response.json(found)
})
const google = await startGoogle()
const day = (time: string) => ({ dateTime: new Date(`2999-03-05T${time}`).toISOString() })
google.events.set('fair', { summary: 'Lamp fair', start: day('09:00'), end: day('10:00') })
const desk = await startMac()
afterAll(desk.end)

await perform('outside', {
  options: {
    platform: 'darwin',
    addresses: { ...google.addresses, 'brave-search': search },
    env: { ...desk.env, ...sites.env },
  },
  async prepare(main) {
    await connectCalendar(main, google)
    await main.page.evaluate(async () => {
      await window.tavik.webSearch.setKey('brave', 'BSA-key')
      await window.tavik.webSearch.select('brave')
    })
    await desk.visit(`http://localhost:${sites.port}/order`)
  },
  // Builds a new array per call. `perform` calls it before and after an action and counts just the
  // entries that the earlier array lacks, so an entry equal to an older one would go unnoticed.
  outside: () => [...seen, ...desk.opened],
})
