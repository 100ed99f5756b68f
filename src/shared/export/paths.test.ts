import { expect, test } from 'vitest'
import { planExportPaths } from './paths.ts'

test.each([
  [['icon.png', 'icon.png', 'ICON.PNG'], [], ['icon.png', 'icon1.png', 'ICON2.PNG']],
  [['logo.png', 'logo.svg'], ['logo.png'], ['logo1.png', 'logo.svg']],
  [['a/b/c.svg', 'a/b'], [], ['a/b/c.svg', 'a/b1']],
  [['../../etc/passwd', '/root', 'C:\\x\\..\\y', '..'], [], ['etc/passwd', 'root', 'C-/x/y', 'Untitled']],
  [['con.png', 'name. ', 'a\u0000b', '.x.png'], [], ['_con.png', 'name', 'a-b', '_.x.png']],
  // no system takes a name of more than 255 bytes
  [
    [`${'ş'.repeat(300)}.png`, `${'ş'.repeat(301)}.png`],
    [],
    [`${'ş'.repeat(118)}.png`, `${'ş'.repeat(118)}1.png`],
  ],
])('plans %j', (names, taken, paths) => {
  expect(planExportPaths(names, (path) => taken.includes(path))).toEqual(paths)
})
