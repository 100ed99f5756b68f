import type { WebParts } from '../fetch-text.ts'
import type { OutsideToolHandler } from '../outside-access.ts'
import { createSkillToolsHandler } from '../skills/index.ts'
import { type CaptureParts, captureWebDesign } from './capture-design.ts'
import { readWebPage } from './read-page.ts'

export function createWebToolsHandler(services: CaptureParts & WebParts): OutsideToolHandler {
  const skills = createSkillToolsHandler(services)
  return (name, args, context) => {
    if (name === 'open_web_page') return readWebPage(services, args, context)
    if (name === 'capture_web_design') return captureWebDesign(services, args, context)
    return skills(name, args, context)
  }
}
