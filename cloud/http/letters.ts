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
  const isCounted = await countLetter(service, to, isAsked ? 'asked' : 'letters')
  return isCounted && post(service, to, languages, write)
}

/**
 * Sends an invitation's letter without waiting for the mail server. False if no letter goes out, as far as that is
 * known at once: whoever invites has to tell the person themselves then.
 */
export async function sendInvitation(
  service: Service,
  to: string,
  languages: string,
  write: () => LetterText,
  /** Some readers want no letters. The answer is the same: it tells nobody who has an account. */
  isWanted = true,
): Promise<boolean> {
  const isCounted = await countLetter(service, to, isWanted ? 'letters' : 'unwanted')
  const isDown = service.mail.isDown?.() ?? false
  if (isCounted && isWanted) void post(service, to, languages, write)
  return isCounted && !isDown
}

interface Invited {
  /** Null in a team or a folder for who has an account: it stands with the person. */
  email: string | null
  person?: { email: string } | null
}

/** People as an invitation answers them: whoever invites sees whom no letter tells of it. */
export const markUntold = <P extends Invited>(people: readonly P[], untold: readonly string[]) =>
  people.map((one) => {
    const email = one.person?.email ?? one.email ?? ''
    return untold.includes(email.toLowerCase()) ? { ...one, noLetter: true } : one
  })

/** False for whoever got enough letters this hour. */
async function countLetter(service: Service, to: string, kind: 'asked' | 'letters' | 'unwanted') {
  const { each, window } = TRIES.letters
  try {
    await countTry(service, `${kind}:${to.toLowerCase()}`, 'letters', each, window)
    return true
  } catch (error) {
    if (!(error instanceof Refusal)) sayFailed(service, to, error)
    return false
  }
}

const sayFailed = ({ settings }: Service, to: string, error: unknown) =>
  settings.say(`A letter to ${to} failed: ${error}`)

async function post(service: Service, to: string, languages: string, write: () => LetterText) {
  try {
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
    sayFailed(service, to, error)
    return false
  }
}
