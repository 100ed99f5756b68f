import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createTransport } from 'nodemailer'

export interface Letter {
  to: string
  subject: string
  text: string
  html: string
}

export interface Mail {
  send(letter: Letter): Promise<void>
  /** Whether the next letters reach nobody, as far as is known. */
  isDown?(): boolean
}

/** Where no mail server is set, letters lie in a folder and are told to whoever watches the service. */
export function folderMail(folder: string, say: (line: string) => void): Mail {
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
      say(`Letter to ${to}: ${subject}\n${text}`)
    },
  }
}

/** Letters under way to a mail server: many refuse who comes with more, and sixty colleagues may be invited at once. */
const AT_ONCE = 3
/** ms for which a mail server that took no letter isn't believed to take the next one. */
const DOWN = 15 * 60_000
/** What a mail server refuses there is the one letter or its reader. */
const OF_ONE_LETTER = /^(RCPT|DATA|API)/

/** Letters by a mail server: smtp://name:password@host:port?from=sender, or smtps:// for one that starts secured. */
export function smtpMail(address: string): Mail {
  const url = new URL(address)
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
      // letters hold what people typed: no name of theirs makes the service read a file or an address
      disableFileAccess: true,
      disableUrlAccess: true,
    },
    { from: from.includes('<') ? from : { name: 'Mirelo', address: from } },
  )
  const lines = Array.from({ length: AT_ONCE }, () => Promise.resolve())
  let count = 0
  let downUntil = 0
  return {
    isDown: () => Date.now() < downUntil,
    send(letter) {
      const line = count++ % AT_ONCE
      // as an object it stays one address: a comma in a text would begin another person's
      const to = { name: '', address: letter.to }
      const sent = lines[line]!.then(async () => {
        try {
          await transport.sendMail({ ...letter, to })
          downUntil = 0
        } catch (error) {
          const { command = '' } = error as { command?: string }
          if (!OF_ONE_LETTER.test(command)) downUntil = Date.now() + DOWN
          throw error
        }
      })
      lines[line] = sent.catch(() => {})
      return sent
    },
  }
}
