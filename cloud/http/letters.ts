import { TRIES } from '../../src/shared/cloud/limits.ts'
import { vuzirColor } from '../../src/shared/design/theme-colors.ts'
import { countTry } from '../counting.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { html, inLanguage } from './page.ts'

export interface LetterText {
  subject: string
  /** Paragraphs. */
  lines: string[]
  /** Where the letter leads. */
  link?: { text: string; address: string }
}

/**
 * Sends a letter once `write` gave its texts in the reader's language. Don't wait for it in a room's line: mail
 * servers take their time. Whoever got enough letters this hour gets no more, and failures are told to who runs
 * the service: what the letter is about stands all the same.
 */
export async function sendLetter(service: Service, to: string, languages: string, write: () => LetterText) {
  try {
    await countTry(
      service,
      `letters:${to.toLowerCase()}`,
      'letters',
      TRIES.letters.each,
      TRIES.letters.window,
    )
    const { subject, lines, link } = inLanguage(languages, write)
    const text = [...lines, ...(link ? [`${link.text}: ${link.address}`] : [])].join('\n\n')
    // mail programs know neither style sheets nor custom properties
    const button = `display:inline-block;padding:8px 16px;border-radius:6px;text-decoration:none;background:${vuzirColor['bg-brand-secondary'][0]};color:${vuzirColor['text-onbrand'][0]}`
    const body = html`<div style="font:14px/22px Inter,system-ui,sans-serif;max-width:480px">
${lines.map((line) => html`<p>${line}</p>`)}
${link && html`<p><a href="${link.address}" style="${button}">${link.text}</a></p>`}</div>`
    // names that people chose stand in subjects: one line, whatever they hold
    await service.mail.send({ to, subject: subject.replace(/\s+/g, ' '), text, html: body.text })
  } catch (error) {
    if (!(error instanceof Refusal)) service.settings.say(`A letter to ${to} failed: ${error}`)
  }
}
