/*
 * Keeps the code language and units in React state and in device storage. Both are read when the
 * component mounts, and read again when a subscription reports a change.
 */
import { useEffect, useState } from 'react'
import type { CodeLanguage } from '../../../../../shared/dev/inspection.ts'
import { LANGUAGE_NAME } from '../../../../../shared/dev/panel/code.ts'
import {
  onDeviceValueChangedElsewhere,
  readDeviceValue,
  writeDeviceValue,
} from '../../../../device-storage.ts'
import { readCodeUnits, storeCodeUnits, watchCodeUnits } from '../../../inspect/code-units.ts'
import type { CodeSettings } from './CodeLanguageMenu.tsx'

const LANGUAGE_KEY = 'dev-language'

function loadCodeLanguage(): CodeLanguage {
  const language = readDeviceValue(LANGUAGE_KEY)
  // The stored text may be missing or name an unknown language, in which case CSS is used.
  // `Object.hasOwn` also rejects inherited names such as "toString", which `in` would accept.
  return language !== null && Object.hasOwn(LANGUAGE_NAME, language) ? (language as CodeLanguage) : 'css'
}

/**
 * Returns the language and units in which the user reads code. They are stored on this device and apply to all tabs.
 */
export function useCodeSettings(): Pick<CodeSettings, 'language' | 'units' | 'onLanguage' | 'onUnits'> {
  const [language, setLanguage] = useState(loadCodeLanguage)
  const [units, setUnits] = useState(readCodeUnits)
  useEffect(() => {
    const offs = [
      onDeviceValueChangedElsewhere(LANGUAGE_KEY, () => setLanguage(loadCodeLanguage())),
      watchCodeUnits(() => setUnits(readCodeUnits())),
    ]
    return () => {
      for (const off of offs) off()
    }
  }, [])
  return {
    language,
    units,
    // Updates the state directly, so this component doesn't depend on the subscription above for
    // its own change.
    onLanguage(next) {
      setLanguage(next)
      writeDeviceValue(LANGUAGE_KEY, next)
    },
    onUnits(next) {
      setUnits(next)
      storeCodeUnits(next)
    },
  }
}
