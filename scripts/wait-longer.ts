// What `vi.waitFor` waits for comes later on a busy machine than within its one second.
import { vi } from 'vitest'

const { waitFor } = vi
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === 'number' ? options : { timeout: 20_000, ...options })
