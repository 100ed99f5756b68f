import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

export interface Letter {
  to: string
  subject: string
  text: string
  html: string
}

export interface Mail {
  send(letter: Letter): Promise<void>
}

/** Where no mail server is set, letters lie in a folder and are told to whoever watches the service. */
export function folderMail(folder: string, say: (line: string) => void): Mail {
  let count = 0
  return {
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
