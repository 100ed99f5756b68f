import type { WebParts } from '../fetch-text.ts'
import type { OutsideToolHandler } from '../outside-access.ts'
import { createSkillSearchHandler } from '../skills/index.ts'
import { type CaptureParts, captureWebDesign } from './capture-design.ts'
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
