import { t } from '../../shared/i18n/index.ts'

// the first that fits: browsers name their relatives too
const PROGRAMS: [RegExp, string][] = [
  [/\bMirelo\/([\d.]+)/, 'Mirelo'],
  [/\bEdg/, 'Edge'],
  [/\bOPR\//, 'Opera'],
  [/\bFirefox\//, 'Firefox'],
  [/\bChrome\//, 'Chrome'],
  [/\bSafari\//, 'Safari'],
]
const SYSTEMS: [RegExp, string][] = [
  [/Windows/, 'Windows'],
  [/Android/, 'Android'],
  [/iPhone|iPad/, 'iOS'],
  [/Mac OS X/, 'macOS'],
  [/Linux/, 'Linux'],
]

/** A session's program in words that its person knows, out of what the program calls itself. */
export function deviceName(client: string): string {
  const program = PROGRAMS.find(([sign]) => sign.test(client))
  const system = SYSTEMS.find(([sign]) => sign.test(client))?.[1]
  if (!program) return client || t('Unknown device')
  const version = program[0].exec(client)?.[1]
  return [version ? `${program[1]} ${version}` : program[1], system].filter(Boolean).join(', ')
}
