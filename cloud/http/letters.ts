import { TRIES } from '../../src/shared/cloud/limits.ts'
import { vuzirColor } from '../../src/shared/design/theme-colors.ts'
import { countTry } from '../counting.ts'
import { inLanguage } from '../language.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { html } from './page.ts'

export interface LetterText {
  subject: string
  /** The paragraphs of the email */
  lines: string[]
  /** Links that are shown as buttons below the text */
  link?: LetterLink | LetterLink[]
}

export interface LetterLink {
  text: string
  address: string
}

/**
 * Removes line breaks and control characters. Emails contain names chosen by users, which could otherwise add lines to
 * the email, or control a terminal that prints it.
 */
const inOneLine = (text: string) => text.replace(/[\s\p{Cc}]+/gu, ' ')

/**
 * Sends an email. `write` returns its text in the recipient's language. Returns false if the recipient has reached the
 * hourly limit, or if sending failed, which is only logged. Don't wait for it in a room's queue, because mail servers
 * can be slow.
 */
export async function sendLetter(
  service: Service,
  to: string,
  languages: string,
  write: () => LetterText,
  /**
   * Whether the recipient requested this email. Such emails have their own limit, so that other people can't use it up.
   */
  isAsked = false,
): Promise<boolean> {
  const isCounted = await countLetter(service, to, isAsked ? 'asked' : 'letters')
  return isCounted && post(service, to, languages, write)
}

/**
 * Sends an invitation without waiting for the mail server. Returns false if it is already known that no email can be
 * sent. The inviter must then tell the person.
 */
export async function sendInvitation(
  service: Service,
  to: string,
  languages: string,
  write: () => LetterText,
  /**
   * Whether the recipient wants such emails. If not, none is sent, but the result is the same, because it must not
   * reveal who has an account.
   */
  isWanted = true,
): Promise<boolean> {
  const isCounted = await countLetter(service, to, isWanted ? 'letters' : 'unwanted')
  const isDown = service.mail.isDown?.() ?? false
  if (isCounted && isWanted) void post(service, to, languages, write)
  return isCounted && !isDown
}

interface Invited {
  /** Null for members of a team or folder who have an account. Their address is in `person`. */
  email: string | null
  person?: { email: string } | null
}

/** Marks the people who got no email about their invitation, so that the inviter can tell them. */
export const markUntold = <P extends Invited>(people: readonly P[], untold: readonly string[]) =>
  people.map((one) => {
    const email = one.person?.email ?? one.email ?? ''
    return untold.includes(email.toLowerCase()) ? { ...one, noLetter: true } : one
  })

/** Counts an email to a recipient. Returns false if they have reached the hourly limit. */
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
    // Many email programs ignore style sheets and CSS variables, so all styles are inline.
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
