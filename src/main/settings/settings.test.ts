/*
 * Checks which settings are kept and what reaches `settings.json`. Each test works on real files
 * in its own temporary folder, so it can prepare a file, update it through `Settings` and compare
 * the content.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DataFolder } from '../data-folder.ts'
import { Settings, sanitizeSettings } from './settings.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'settings-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

test('keeps only known settings that differ from the defaults', () => {
  // `purple` is kept because the theme's name isn't checked here; `Appearance` treats it as
  // `system`. A contrast of false stays too, since only a missing value follows the system. The
  // unknown layout becomes `generic`, and the other shortcut fields are filled in.
  expect(
    sanitizeSettings({
      theme: 'purple',
      contrast: false,
      locale: 'de',
      underlineLinks: false,
      zoomStop: 100,
      disableHardwareAcceleration: 'true',
      shortcuts: { layout: 'klingon' },
      newer: 1,
    }),
  ).toEqual({
    theme: 'purple',
    contrast: false,
    shortcuts: { bindings: {}, used: [], layout: 'generic', layoutPicked: false },
  })
  expect(sanitizeSettings('nonsense')).toEqual({})
})

test('removes settings with their default values from the file, and replaces a damaged file', () => {
  const settings = new Settings(new DataFolder(folder))
  // This JSON is cut off, so the next update must start from empty settings instead of failing.
  writeFileSync(join(folder, 'settings.json'), '{"theme":')
  settings.update({ locale: 'tr', zoomStop: 125 })
  settings.update({ locale: undefined })
  expect(JSON.parse(readFileSync(join(folder, 'settings.json'), 'utf8'))).toEqual({ zoomStop: 125 })
})

test('a change keeps the URLs of other servers', () => {
  const services = {
    githubServer: 'https://git.example',
    githubApp: 'app',
    vuzirServer: 'https://ai.example',
  }
  writeFileSync(join(folder, 'settings.json'), JSON.stringify(services))
  new Settings(new DataFolder(folder)).update({ theme: 'dark' })
  expect(JSON.parse(readFileSync(join(folder, 'settings.json'), 'utf8'))).toEqual({
    theme: 'dark',
    ...services,
  })
})

test('a failed write warns and leaves the old file', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const settings = new Settings(new DataFolder(folder))
  settings.update({ theme: 'dark' })
  // A folder with the temporary file's name makes the next write fail before it can replace
  // `settings.json`.
  mkdirSync(join(folder, 'settings.json.tmp'))
  settings.update({ theme: 'light' })
  expect(settings.read().theme).toBe('dark')
  expect(warn.mock.calls.map(([text]) => text)).toEqual(["settings.json couldn't be written:"])
  warn.mockRestore()
})
