/** How far a task on the user's screen goes before it asks, waits or gives up. */
export const CU_LIMITS = {
  /** Iterations before the first checkpoint, and what each continue adds. */
  DEFAULT_ITERATION_CAP: 50,
  CONTINUE_GRANT: 25,
  DEFAULT_WALLCLOCK_CAP_MS: 300_000,
  WALLCLOCK_CONTINUE_MS: 180_000,

  MAX_BATCH_ACTIONS: 8,
  /** What may follow the first action of a turn. */
  BATCHABLE_ACTIONS: ['type', 'key', 'wait', 'scroll'],

  STARTUP_STEP_TIMEOUT_MS: 10_000,
  CAPTURE_TIMEOUT_MS: 20_000,
  /**
   * The longest time for a turn of the model, and for one request in it. A busy vendor is waited for a shorter time
   * than the turn has, so that it can still answer.
   */
  MODEL_CALL_TIMEOUT_MS: 120_000,
  MODEL_CLIENT_TIMEOUT_MS: 90_000,
  MODEL_WAIT_MS: 90_000,

  /** Above the first number of pictures in the model's conversation, only the newest ones stay. */
  IMAGE_RETAIN_HIGH: 28,
  IMAGE_RETAIN_LOW: 3,
  /** The vendor's cache gets two marks in the conversation, which lie so many blocks apart. */
  CACHE_ANCHOR_LAG_BLOCKS: 12,

  /** How far beside the window a pointer action may go, and how often one may be refused. */
  COORD_GATE_TOLERANCE_PX: 8,
  MAX_COORD_REFUSALS: 3,
  MAX_ACTIVATION_RETRIES: 2,
} as const

/** How long each step of a task took goes to the log. */
export const CU_DEBUG_TIMINGS = process.env.TAVIK_CU_DEBUG === '1'
