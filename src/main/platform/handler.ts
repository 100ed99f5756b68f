/** Has the desktop open links of ours and `.fig` files with this application. Only on Linux does a program do that itself. */
import { execFile } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'

const LAUNCHER = 'mirelo.desktop'
const FILE_TYPE = 'application/x-mirelo-design'
const SCHEMES = ['x-scheme-handler/quorix', 'x-scheme-handler/quorixv2']

/** The desktop splits the line by rules of its own: what a shell would read stays as it is, and "%" stands for itself. */
const quoted = (argument: string) =>
  `"${argument
    .replace(/["`$\\]/g, '\\$&')
    .replace(/\\/g, '\\\\')
    .replace(/%/g, '%%')}"`

const launcher = (program: readonly string[], icon: string) => `[Desktop Entry]
Type=Application
Name=Mirelo
GenericName=Vector Design
GenericName[tr]=Vektör Tasarımı
Exec=${program.map(quoted).join(' ')} %U
Icon=${icon}
Terminal=false
Categories=Graphics;VectorGraphics;
MimeType=${[...SCHEMES, FILE_TYPE].join(';')};
`

/** Another program's drawings end in ".fig" too, and the system knows them by that: ours outweigh them. */
const TYPES = `<?xml version="1.0" encoding="UTF-8"?>
<mime-info xmlns="http://www.freedesktop.org/standards/shared-mime-info">
  <mime-type type="${FILE_TYPE}">
    <comment>Mirelo design</comment>
    <comment xml:lang="tr">Mirelo tasarımı</comment>
    <glob pattern="*.fig" weight="80"/>
  </mime-type>
</mime-info>
`

const ICON = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 128 128">
  <rect x="8" y="8" width="112" height="112" rx="26" fill="#0d6fe0"/>
  <path d="M36 90V42l28 30 28-30v48" fill="none" stroke="#fff" stroke-width="12" stroke-linecap="round" stroke-linejoin="round"/>
</svg>
`

const run = promisify(execFile)

/** `program`: what starts the application, to which the desktop adds links and files. */
export async function becomeHandler(program: readonly string[]): Promise<void> {
  const home = process.env.XDG_DATA_HOME || join(homedir(), '.local/share')
  const icon = join(home, 'icons/mirelo.svg')
  const types = join(home, 'mirelo/mirelo-design.xml')
  const isNewProgram = put(join(home, 'applications', LAUNCHER), launcher(program, icon))
  const isNewType = put(types, TYPES)
  put(icon, ICON)
  if (isNewType) await run('xdg-mime', ['install', '--mode', 'user', '--novendor', types])
  // once, since people may choose another program later
  if (isNewProgram) await run('xdg-mime', ['default', LAUNCHER, ...SCHEMES, FILE_TYPE])
}

/** False when the file says so already. */
function put(path: string, text: string): boolean {
  try {
    if (readFileSync(path, 'utf8') === text) return false
  } catch {
    // the first start
  }
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  return true
}
