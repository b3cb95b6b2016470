/** Runs in the page: asks again and again, and tells at the end how long an answer took at most. */
export function watchRequests() {
  let longest = 0
  let isEnded = false
  const asking = (async () => {
    while (!isEnded) {
      const begin = performance.now()
      await window.tavik.system.ping()
      longest = Math.max(longest, performance.now() - begin)
      await new Promise(resolve => setTimeout(resolve, 5))
    }
  })()
  return {
    async end() {
      isEnded = true
      await asking
      return longest
    },
  }
}
