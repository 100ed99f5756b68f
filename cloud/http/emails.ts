import { TRIES } from '../../src/shared/cloud/limits.ts'
import { vuzirColor } from '../../src/shared/design/theme-colors.ts'
import { enforceAttemptLimit } from '../counters.ts'
import { runWithLocale } from '../language.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { html } from './page-template.ts'

export interface EmailText {
  subject: string
  /** The paragraphs of the email */
  lines: string[]
  /** Links that are shown as buttons below the text */
  link?: EmailLink | EmailLink[]
}

export interface EmailLink {
  text: string
  address: string
}

/**
 * Removes line breaks and control characters. Emails contain names chosen by users, which could otherwise add lines to
 * the email, or control a terminal that prints it.
 */
const removeLineBreaks = (text: string) => text.replace(/[\s\p{Cc}]+/gu, ' ')

/**
 * Sends an email. `createText` returns its text in the recipient's language. Returns false if the recipient has reached
 * the hourly limit, or if sending failed; the error is only logged. Don't wait for this function in a room's queue,
 * because mail servers can be slow.
 */
export async function sendEmail(
  service: Service,
  to: string,
  acceptLanguage: string,
  createText: () => EmailText,
  /**
   * Whether the recipient requested this email. Such emails have their own limit, so that other people can't use it up.
   */
  isRequestedByRecipient = false,
): Promise<boolean> {
  const isCounted = await countEmailIfAllowed(service, to, isRequestedByRecipient ? 'asked' : 'letters')
  return isCounted && sendTranslatedEmail(service, to, acceptLanguage, createText)
}

/**
 * Sends an invitation without waiting for the mail server. Returns false if it is already known that no email can be
 * sent. The inviter must then tell the person.
 */
export async function sendInvitationEmail(
  service: Service,
  to: string,
  acceptLanguage: string,
  createText: () => EmailText,
  /**
   * Whether the recipient wants such emails. If not, none is sent, but the result is the same, because it must not
   * reveal who has an account.
   */
  recipientWantsEmail = true,
): Promise<boolean> {
  const isCounted = await countEmailIfAllowed(service, to, recipientWantsEmail ? 'letters' : 'unwanted')
  const isDown = service.mail.isDown?.() ?? false
  if (isCounted && recipientWantsEmail) void sendTranslatedEmail(service, to, acceptLanguage, createText)
  return isCounted && !isDown
}

interface InvitedMember {
  /** Null for members of a team or folder who have an account. Their address is in `person`. */
  email: string | null
  person?: { email: string } | null
}

/** Marks the people who got no email about their invitation, so that the inviter can tell them. */
export const markInviteesNotEmailed = <P extends InvitedMember>(
  people: readonly P[],
  unsentAddresses: readonly string[],
) =>
  people.map((one) => {
    const email = one.person?.email ?? one.email ?? ''
    return unsentAddresses.includes(email.toLowerCase()) ? { ...one, noLetter: true } : one
  })

/** Counts an email to a recipient. Returns false if they have reached the hourly limit. */
async function countEmailIfAllowed(
  service: Service,
  recipient: string,
  kind: 'asked' | 'letters' | 'unwanted',
) {
  const { each, window } = TRIES.emails
  try {
    await enforceAttemptLimit(service, `${kind}:${recipient.toLowerCase()}`, 'letters', each, window)
    return true
  } catch (error) {
    if (!(error instanceof Refusal)) logEmailError(service, recipient, error)
    return false
  }
}

const logEmailError = ({ settings }: Service, to: string, error: unknown) =>
  settings.printLine(`A letter to ${to} failed: ${error}`)

async function sendTranslatedEmail(
  service: Service,
  to: string,
  acceptLanguage: string,
  createText: () => EmailText,
) {
  try {
    const { subject, lines: written, link = [] } = runWithLocale(acceptLanguage, createText)
    const lines = written.map(removeLineBreaks)
    const links = [link].flat().map(({ text, address }) => ({ text: removeLineBreaks(text), address }))
    const text = [...lines, ...links.map(({ text, address }) => `${text}: ${address}`)].join('\n\n')
    // Many email programs ignore style sheets and CSS variables, so all styles are inline.
    const button = `display:inline-block;padding:8px 16px;border-radius:6px;text-decoration:none;background:${vuzirColor['bg-brand-secondary'][0]};color:${vuzirColor['text-onbrand'][0]}`
    const body = html`<div style="font:14px/22px Inter,system-ui,sans-serif;max-width:480px">
${lines.map((line) => html`<p>${line}</p>`)}
${links.map(({ text, address }) => html`<p><a href="${address}" style="${button}">${text}</a></p>`)}</div>`
    await service.mail.send({ to, subject: removeLineBreaks(subject), text, html: body.text })
    return true
  } catch (error) {
    logEmailError(service, to, error)
    return false
  }
}
