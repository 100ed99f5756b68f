import type { OutsideToolHandler } from '../hub.ts'
import { createSkillSearchHandler } from '../skills/index.ts'
import type { WebParts } from '../web-text.ts'
import { type CaptureParts, captureWebDesign } from './capture.ts'
import { openWebPage } from './read-page.ts'

/** Creates the handler for all tools that access the web. */
export function createWebHandler(parts: CaptureParts & WebParts): OutsideToolHandler {
  const skills = createSkillSearchHandler(parts)
  return (name, args, context) => {
    if (name === 'open_web_page') return openWebPage(parts, args, context)
    if (name === 'capture_web_design') return captureWebDesign(parts, args, context)
    return skills(name, args, context)
  }
}
