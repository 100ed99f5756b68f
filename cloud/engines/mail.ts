import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createTransport } from 'nodemailer'

export interface Email {
  to: string
  subject: string
  text: string
  html: string
}

export interface Mailer {
  send(letter: Email): Promise<void>
  /** Whether the next emails probably can't be delivered */
  isDown?(): boolean
}

/** Writes emails to a folder and to the console, for a service without a mail server. */
export function createFolderMailer(folder: string, printLine: (line: string) => void): Mailer {
  let count = 0
  return {
    isDown: () => true,
    async send({ to, subject, text, html }) {
      await mkdir(folder, { recursive: true })
      const name = `${Date.now()}-${++count}`
      await writeFile(join(folder, `${name}.txt`), `To: ${to}\nSubject: ${subject}\n\n${text}\n`, {
        mode: 0o600,
      })
      await writeFile(join(folder, `${name}.html`), html, { mode: 0o600 })
      printLine(`Letter to ${to}: ${subject}\n${text}`)
    },
  }
}

/**
 * Number of emails that are sent at the same time. Many mail servers refuse more connections, but up to sixty
 * colleagues may be invited at once.
 */
const MAX_PARALLEL_EMAILS = 3
/** How long a mail server counts as unavailable after a failure, in ms. */
const UNAVAILABLE_MS = 15 * 60_000
/** SMTP commands whose failure concerns only a single email or its recipient, and not the mail server as a whole. */
const SINGLE_EMAIL_COMMANDS = /^(RCPT|DATA|API)/

/**
 * Sends emails through a mail server: smtp://name:password@host:port?from=sender, or smtps:// if the connection is
 * encrypted from the start.
 */
export function createSmtpMailer(smtpUrl: string): Mailer {
  const url = new URL(smtpUrl)
  const [user, pass] = [decodeURIComponent(url.username), decodeURIComponent(url.password)]
  const from = url.searchParams.get('from') ?? (user.includes('@') ? user : `mirelo@${url.hostname}`)
  const transport = createTransport(
    {
      host: url.hostname,
      port: url.port ? Number(url.port) : undefined,
      secure: url.protocol === 'smtps:',
      auth: user ? { user, pass } : undefined,
      connectionTimeout: 10_000,
      socketTimeout: 30_000,
      // Emails contain texts from users. These must not make the library read a file or a URL.
      disableFileAccess: true,
      disableUrlAccess: true,
    },
    { from: from.includes('<') ? from : { name: 'Mirelo', address: from } },
  )
  const lines = Array.from({ length: MAX_PARALLEL_EMAILS }, () => Promise.resolve())
  let count = 0
  let downUntil = 0
  return {
    isDown: () => Date.now() < downUntil,
    send(letter) {
      const line = count++ % MAX_PARALLEL_EMAILS
      // An object is always a single address. In a text, a comma would add another recipient.
      const to = { name: '', address: letter.to }
      const sent = lines[line]!.then(async () => {
        try {
          await transport.sendMail({ ...letter, to })
          downUntil = 0
        } catch (error) {
          const { command = '' } = error as { command?: string }
          if (!SINGLE_EMAIL_COMMANDS.test(command)) downUntil = Date.now() + UNAVAILABLE_MS
          throw error
        }
      })
      lines[line] = sent.catch(() => {})
      return sent
    },
  }
}
