import { expect, test } from 'vitest'
import { planExportPaths } from './file-names.ts'

test.each([
  [['icon.png', 'icon.png', 'ICON.PNG'], [], ['icon.png', 'icon1.png', 'ICON2.PNG']],
  [['logo.png', 'logo.svg'], ['logo.png'], ['logo1.png', 'logo.svg']],
  [['Frame 1.pdf', 'Frame 1.pdf'], ['Frame 1.pdf'], ['Frame 1 (1).pdf', 'Frame 1 (2).pdf']],
  [['a/b/c.svg', 'a/b'], [], ['a/b/c.svg', 'a/b1']],
  [['../../etc/passwd', '/root', 'C:\\x\\..\\y', '..'], [], ['etc/passwd', 'root', 'C-/x/y', 'Untitled']],
  [['con.png', 'name. ', 'a\u0000b', '.x.png'], [], ['_con.png', 'name', 'a-b', '_.x.png']],
  // file systems don't accept names of more than 255 bytes
  [
    [`${'ş'.repeat(300)}.png`, `${'ş'.repeat(301)}.png`],
    [],
    [`${'ş'.repeat(118)}.png`, `${'ş'.repeat(118)}1.png`],
  ],
  // the slides of one export stay in one folder, separate from those exported earlier
  [
    ['A/01 Cover.jpg', 'A/02.jpg', 'A 2/01 Cover.jpg', 'A 2/02.jpg', 'a.jpg'],
    ['A/01 Cover.jpg', 'A 3/02.jpg', 'a.jpg'],
    ['A 4/01 Cover.jpg', 'A 4/02.jpg', 'A 2/01 Cover.jpg', 'A 2/02.jpg', 'a1.jpg'],
  ],
  // the same slides in another image format
  [
    ['A/01.png', 'A/02.png'],
    ['A/01.jpg', 'A/02.jpg'],
    ['A 2/01.png', 'A 2/02.png'],
  ],
  [['icons/home.png', 'icons/cart.png'], ['icons/home.png'], ['icons/home1.png', 'icons/cart.png']],
])('plans %j', (names, taken, paths) => {
  expect(planExportPaths(names, (path) => taken.includes(path))).toEqual(paths)
})
