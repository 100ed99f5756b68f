import { t } from '../../shared/i18n/index.ts'

// The first match counts. Browsers also name others that they are compatible with: Edge's text contains "Chrome" and
// "Safari".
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

/**
 * Returns a readable name for the device of a session, such as "Chrome, Windows". `userAgent` is the user agent that it
 * sent.
 */
export function deviceName(userAgent: string): string {
  const program = PROGRAMS.find(([sign]) => sign.test(userAgent))
  const system = SYSTEMS.find(([sign]) => sign.test(userAgent))?.[1]
  if (!program) return userAgent || t('Unknown device')
  const version = program[0].exec(userAgent)?.[1]
  return [version ? `${program[1]} ${version}` : program[1], system].filter(Boolean).join(', ')
}
