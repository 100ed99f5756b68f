/**
 * Registers the application as the default program for its links and for `.fig` files. Only used on Linux, where
 * applications have to do this themselves.
 */
import { execFile } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'

const LAUNCHER = 'mirelo.desktop'
const FILE_TYPE = 'application/x-mirelo-design'
const SCHEMES = ['x-scheme-handler/quorix', 'x-scheme-handler/quorixv2']

/**
 * Quotes an argument for the command line in a desktop file. Characters with a meaning in a shell are escaped twice,
 * and "%" is written as "%%".
 */
const quoteArgument = (argument: string) =>
  `"${argument
    .replace(/["`$\\]/g, '\\$&')
    .replace(/\\/g, '\\\\')
    .replace(/%/g, '%%')}"`

const desktopEntry = (program: readonly string[], icon: string) => `[Desktop Entry]
Type=Application
Name=Mirelo
GenericName=Vector Design
GenericName[tr]=Vektör Tasarımı
Exec=${program.map(quoteArgument).join(' ')} %U
Icon=${icon}
Terminal=false
Categories=Graphics;VectorGraphics;
MimeType=${[...SCHEMES, FILE_TYPE].join(';')};
`

/**
 * Declares the file type of `.fig` files. Another drawing program uses the same extension, so this entry has a higher
 * weight than usual.
 */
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

/**
 * Registers the application with the desktop. `program` is the command that starts it; the desktop appends links and
 * files.
 */
export async function registerAsDefaultProgram(program: readonly string[]): Promise<void> {
  const home = process.env.XDG_DATA_HOME || join(homedir(), '.local/share')
  const icon = join(home, 'icons/mirelo.svg')
  const types = join(home, 'mirelo/mirelo-design.xml')
  const isNewProgram = writeIfChanged(join(home, 'applications', LAUNCHER), desktopEntry(program, icon))
  const isNewType = writeIfChanged(types, TYPES)
  writeIfChanged(icon, ICON)
  if (isNewType) await run('xdg-mime', ['install', '--mode', 'user', '--novendor', types])
  // Become the default program only once, because the user may choose another one later.
  if (isNewProgram) await run('xdg-mime', ['default', LAUNCHER, ...SCHEMES, FILE_TYPE])
}

/** Writes a file. Returns false if it already has this content. */
function writeIfChanged(path: string, text: string): boolean {
  try {
    if (readFileSync(path, 'utf8') === text) return false
  } catch {
    // The file doesn't exist yet.
  }
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  return true
}
