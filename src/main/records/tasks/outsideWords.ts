/** The requests in which the chief has repeated what strangers wrote. Its flows type them as the user would. */
const requests = new Set<string>()

export const noteOutsideWords = (request: string): void => void requests.add(request.trim())

export const hasOutsideWords = (request: string): boolean => requests.has(request.trim())
