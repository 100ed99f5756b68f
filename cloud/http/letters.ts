import { TRIES } from '../../src/shared/cloud/limits.ts'
import { vuzirColor } from '../../src/shared/design/theme-colors.ts'
import { countTry } from '../counting.ts'
import { inLanguage } from '../language.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { html } from './page.ts'

export interface LetterText {
  subject: string
  /** Paragraphs. */
  lines: string[]
  /** Where the letter leads. */
  link?: LetterLink | LetterLink[]
}

export interface LetterLink {
  text: string
  address: string
}

/** Names that people chose stand in letters: none adds a line of its own, or tells a terminal what to do. */
const inOneLine = (text: string) => text.replace(/[\s\p{Cc}]+/gu, ' ')

/**
 * Sends a letter once `write` gave its texts in the reader's language. Don't wait for it in a room's line: mail
 * servers take their time. Whoever got enough letters this hour gets no more, and failures are told to who runs
 * the service: what the letter is about stands all the same. False then.
 */
export async function sendLetter(
  service: Service,
  to: string,
  languages: string,
  write: () => LetterText,
  /** Whoever reads it asked for it: what others write to them doesn't count there. */
  isAsked = false,
): Promise<boolean> {
  try {
    await countTry(
      service,
      `${isAsked ? 'asked' : 'letters'}:${to.toLowerCase()}`,
      'letters',
      TRIES.letters.each,
      TRIES.letters.window,
    )
    const { subject, lines: written, link = [] } = inLanguage(languages, write)
    const lines = written.map(inOneLine)
    const links = [link].flat().map(({ text, address }) => ({ text: inOneLine(text), address }))
    const text = [...lines, ...links.map(({ text, address }) => `${text}: ${address}`)].join('\n\n')
    // mail programs know neither style sheets nor custom properties
    const button = `display:inline-block;padding:8px 16px;border-radius:6px;text-decoration:none;background:${vuzirColor['bg-brand-secondary'][0]};color:${vuzirColor['text-onbrand'][0]}`
    const body = html`<div style="font:14px/22px Inter,system-ui,sans-serif;max-width:480px">
${lines.map((line) => html`<p>${line}</p>`)}
${links.map(({ text, address }) => html`<p><a href="${address}" style="${button}">${text}</a></p>`)}</div>`
    await service.mail.send({ to, subject: inOneLine(subject), text, html: body.text })
    return true
  } catch (error) {
    if (!(error instanceof Refusal)) service.settings.say(`A letter to ${to} failed: ${error}`)
    return false
  }
}
