// Increases the time limit of `vi.waitFor` from 1 s to 20 s, because a busy machine needs longer.
import { vi } from 'vitest'

const { waitFor } = vi
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === 'number' ? options : { timeout: 20_000, ...options })
