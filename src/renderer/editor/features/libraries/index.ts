import { librariesOf } from '../../libraries/library-index.ts'
import type { Feature } from '../../registry.ts'

/** The file's libraries are read a while after it opened, so that the first picker finds them. */
export const feature: Feature = { attach: (ed) => void librariesOf(ed) }
