/*
 * Maps a name to a built-in document together with the options for opening it. The documents are
 * imported as constants, built when their modules load, except for the design system, which is put
 * together on request. Callers that ask for the same name therefore usually share one document
 * object.
 */
import type { EngineMessage } from '../../../shared/schema/index.ts'
import type { MemoryOptions } from '../source/memory-source.ts'
import { CAPTURE_DOCUMENT } from './capture.ts'
import { COMPONENTS_DOCUMENT } from './components.ts'
import { createDesignSystemDocument } from './design-system.ts'
import { EMPTY_DOCUMENT, REFERENCE_DOCUMENT } from './empty.ts'
import { MOTION_LOGO_DOCUMENT } from './motion.ts'
import { PAINTS_DOCUMENT } from './paints.ts'
import { PROTOTYPE_DOCUMENT } from './prototype.ts'
import { SAMPLE_DOCUMENT } from './sample.ts'
import { TEXT_DOCUMENT } from './text.ts'
import { TYPES_DOCUMENT } from './types.ts'
import { VARIABLES_DOCUMENT } from './variables.ts'

/**
 * Adds the document to the options of the memory source, so fileName, uiState and versions are
 * checked against that type.
 */
export interface Sample extends MemoryOptions {
  document: EngineMessage
}

/** What the editor shows first when it opens the document for screenshots. */
const CAPTURE_UI_STATE: NonNullable<MemoryOptions['uiState']> = { currentPageId: '0:1' }

/**
 * The fallback is one shared object, whereas the named cases wrap their document in a new object
 * on each call.
 */
const SAMPLE: Sample = { document: SAMPLE_DOCUMENT, fileName: 'Sample file' }

/** Returns a built-in document by its name in the URL. Unknown names return the sample file. */
export function builtInSample(name: string | null): Sample {
  // The match is exact and case-sensitive. A null name, like an unknown one, reaches the default
  // branch. A new sample needs a case here to be reachable by name.
  switch (name) {
    case 'reference':
      return { document: REFERENCE_DOCUMENT, fileName: 'Portfolio', versions: true }
    case 'empty':
      return { document: EMPTY_DOCUMENT, fileName: 'Untitled' }
    case 'types':
      return { document: TYPES_DOCUMENT, fileName: 'Layer types' }
    case 'capture':
      // The UI state names page "0:1", so the capture document must contain a page with that id.
      return { document: CAPTURE_DOCUMENT, fileName: 'Untitled', uiState: CAPTURE_UI_STATE }
    case 'paints':
      return { document: PAINTS_DOCUMENT, fileName: 'Paints and effects' }
    case 'components':
      return { document: COMPONENTS_DOCUMENT, fileName: 'Components' }
    case 'variables':
      return { document: VARIABLES_DOCUMENT, fileName: 'Variables and styles' }
    case 'prototype':
      return { document: PROTOTYPE_DOCUMENT, fileName: 'Prototype', versions: true }
    case 'text':
      return { document: TEXT_DOCUMENT, fileName: 'Text' }
    case 'design-system':
      // This merges and copies two documents on each call, so two calls return separate objects
      // with equal content.
      return { document: createDesignSystemDocument(), fileName: 'Design system' }
    case 'motion':
      return { document: MOTION_LOGO_DOCUMENT, fileName: 'Vuzir logo · Motion' }
    default:
      return SAMPLE
  }
}
