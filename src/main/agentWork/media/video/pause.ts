export const POLL_SECONDS = 10

/** How long to wait before the vendor is asked again, in milliseconds. */
export const pollInterval = (): number => Number(process.env.DUVEVOV_VIDEO_POLL_MS) || POLL_SECONDS * 1000
