import { expect, test } from 'vitest'
import { planExportPaths } from './paths.ts'

test.each([
  [['icon.png', 'icon.png', 'ICON.PNG'], [], ['icon.png', 'icon1.png', 'ICON2.PNG']],
  [['logo.png', 'logo.svg'], ['logo.png'], ['logo1.png', 'logo.svg']],
  [['a/b/c.svg', 'a/b'], [], ['a/b/c.svg', 'a/b1']],
  [['../../etc/passwd', '/root', 'C:\\x\\..\\y', '..'], [], ['etc/passwd', 'root', 'C-/x/y', 'Untitled']],
  [['con.png', 'name. ', 'a\u0000b'], [], ['_con.png', 'name', 'a-b']],
])('plans %j', (names, taken, paths) => {
  expect(planExportPaths(names, (path) => taken.includes(path))).toEqual(paths)
})
