import { registerCatalogue, setLocale } from '../src/shared/i18n/index.ts'
import { branches } from '../src/shared/i18n/tr/branches.ts'
import { cloud } from '../src/shared/i18n/tr/cloud.ts'
import { libraries } from '../src/shared/i18n/tr/libraries.ts'
import { notifications } from '../src/shared/i18n/tr/notifications.ts'
import { refusals } from '../src/shared/i18n/tr/refusals.ts'
import { turkish } from './http/turkish.ts'

registerCatalogue('tr', { ...branches, ...libraries, ...cloud, ...refusals, ...notifications, ...turkish })

/**
 * Creates texts in the language that a client prefers. `run` must be synchronous: the language is a global setting,
 * and another request could change it in the meantime.
 */
export function runWithLocale<T>(acceptLanguage: string, run: (language: 'en' | 'tr') => T): T {
  const language = /^\s*tr\b/i.test(acceptLanguage) ? 'tr' : 'en'
  setLocale(language)
  try {
    return run(language)
  } finally {
    setLocale('en')
  }
}
