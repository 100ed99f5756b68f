import { t } from '../../shared/i18n/index.ts'

// Patterns that find the browser in a user agent. The first match counts, because browsers also name others with which
// they are compatible: Edge's user agent contains "Chrome" and "Safari".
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

/** Converts a session's user agent to a readable name for its device, such as "Chrome, Windows". */
export function deviceName(userAgent: string): string {
  const program = PROGRAMS.find(([sign]) => sign.test(userAgent))
  const system = SYSTEMS.find(([sign]) => sign.test(userAgent))?.[1]
  if (!program) return userAgent || t('Unknown device')
  const version = program[0].exec(userAgent)?.[1]
  return [version ? `${program[1]} ${version}` : program[1], system].filter(Boolean).join(', ')
}
