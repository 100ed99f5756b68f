/*
 * Checks how `styleListRows` turns style names with slashes into folder rows and style rows.
 */
import { expect, test } from 'vitest'
import type { StyleRecord } from '../../variables/variable-index.ts'
import { styleListRows } from './LocalStylesSection.tsx'

test('styles are listed under their folders in the order that the user gave them', () => {
  const styles = ['A/x', 'B/y', 'A/C/z', 'A/w', 'v'].map((name) => ({ id: name, name }) as StyleRecord)
  const texts = (closed: string[] = []) =>
    styleListRows(styles, (folder) => closed.includes(folder)).map((line) =>
      'folder' in line ? `${line.folder}/` : line.style.name,
    )
  // Folder A gets a second row after B, because the order isn't changed to group its styles.
  expect(texts()).toEqual(['A/', 'A/x', 'B/', 'B/y', 'A/', 'A/C/', 'A/C/z', 'A/w', 'v'])
  // Closing A also hides its subfolder A/C.
  expect(texts(['A'])).toEqual(['A/', 'B/', 'B/y', 'A/', 'v'])
})
