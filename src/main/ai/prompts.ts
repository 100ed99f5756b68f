import type { TurnAttachment } from '../../shared/agents/attachments.ts'
import type { AgentTurnRequest } from '../../shared/agents/turns.ts'
import type { CliRequest, OneShotInput } from './cli/spec.ts'

const MOST_NAME = 200
const MOST_SKILLS = 100
const MOST_DESCRIPTION = 300
const OPEN_THEM = 'Open them to see them.'

const toOneLine = (text: string, most: number) =>
  text
    .replace(/[\s\x00-\x1f\x7f]+/g, ' ')
    .trim()
    .slice(0, most)
/** Quotes a name for a prompt. Names may come from other people, and without quotes they could add instructions. */
const quoteName = (name: string) => JSON.stringify(toOneLine(name, MOST_NAME))

const KIND: Readonly<Record<string, string>> = {
  'application/pdf': 'PDF',
  'image/png': 'PNG picture',
  'image/jpeg': 'JPEG picture',
  'image/webp': 'WebP picture',
  'image/gif': 'GIF picture',
}

/** Builds the message for a chat turn: the open file and selection, attachments, skills and the user's text. */
export function promptWithContext(request: CliRequest, attachmentHint = OPEN_THEM): string {
  const { context, attachments, prompt } = request
  const selected = context.selection.map(({ type, name, id, width, height, format }) => {
    const size = `${Math.round(width)} × ${Math.round(height)}`
    const post = format ? `, a post: ${quoteName(format)}` : ''
    return `${toOneLine(type, 40).toLowerCase()} ${quoteName(name)} (id ${toOneLine(id, 80)}, ${size}${post})`
  })
  const place = `[Design file ${quoteName(context.fileName)}, page ${quoteName(context.pageName)}. Selected: ${selected.join(', ') || 'nothing'}.]`
  const files = describeAttachments(attachments, attachmentHint)
  return `${place}\n${files && `${files}\n`}${describeSkills(request)}\n${prompt}`
}

function describeAttachments(attachments: readonly TurnAttachment[], usageHint: string): string {
  if (attachments.length === 0) return ''
  const head =
    attachments.length === 1
      ? 'The user attached a file to this message:'
      : `The user attached ${attachments.length} files to this message:`
  const lines = attachments.map(
    ({ path, mime, name }) => `- ${path} (${KIND[mime] ?? mime}, ${quoteName(name)})`,
  )
  const hint = `${usageHint} An attached picture can go on the canvas as it is with place_image {path}.`
  return `[${head}\n${lines.join('\n')}\n${hint}]`
}

function describeSkills({ skills, skill }: Pick<AgentTurnRequest, 'skills' | 'skill'>): string {
  const offered = skills
    .filter(({ name }) => name !== skill?.name)
    .slice(0, MOST_SKILLS)
    .map(({ name, description }) => `- ${name}: ${toOneLine(description, MOST_DESCRIPTION)}`)
  const parts = [
    ...(offered.length > 0
      ? [
          `[Skills you can use — fetch one's instructions with get_skill {name} when it fits the task:\n${offered.join('\n')}]`,
        ]
      : []),
    ...(skill
      ? [
          `[The user ran the Skill /${skill.name}. Follow its instructions for this message:\n<skill name="${skill.name}">\n${skill.instructions}\n</skill>]`,
        ]
      : []),
  ]
  return parts.length > 0 ? `${parts.join('\n')}\n` : ''
}

/** Builds the message with all earlier messages of the chat, for an agent that doesn't know them yet. */
export function promptWithHistory(request: CliRequest, attachmentHint?: string): string {
  const message = promptWithContext(request, attachmentHint)
  if (request.history.length === 0) return message
  // indent further lines: a response may quote text that looks like the beginning of a user's message
  const said = request.history.map(
    ({ role, text }) =>
      `${role === 'user' ? 'User' : 'Assistant'}: ${text.replace(/\r\n?|[\n\u2028\u2029]/g, '\n  ')}`,
  )
  return `[The conversation so far]\n${said.join('\n\n')}\n\n[The user's new message]\n${message}`
}

/** Builds a single question as one text, for agents that can't receive instructions separately. */
export function createOneShotPrompt({ system, prompt, images = [] }: OneShotInput): string {
  const files = images.map(({ path }) => path).join(', ')
  const look = files && `\n\n[Look at these pictures in your folder first: ${files}]`
  return `[Instructions]\n${system}\n\n[Task]\n${prompt}${look}`
}
