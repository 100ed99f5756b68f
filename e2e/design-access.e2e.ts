import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { AxeResults } from 'axe-core'
import { expect, it } from 'vitest'
import { setUpWebBuild } from './web.ts'

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/**
 * Accessibility rules that some elements break on purpose, with the selectors of these elements. The accessible name of
 * a card or tab is only its title, and the buttons on it are shortcuts for commands that its menu and keys also offer.
 */
const INTENDED_VIOLATIONS: Readonly<Record<string, string>> = {
  'label-content-name-mismatch': '[data-ds="FileCard"], [data-ds="FolderCard"], [data-profile]',
  'nested-interactive': '[data-ds="FileCard"], [data-ds="FolderCard"], [data-ds="Tab"]',
  'aria-required-children': '.ds-strip-tabs',
}

const web = setUpWebBuild()

/** Runs in the page. Returns a line for each serious accessibility problem that isn't in `intended`. */
async function findAccessibilityProblems(intended: Readonly<Record<string, string>>): Promise<string[]> {
  const { axe } = window as unknown as { axe: { run(): Promise<AxeResults> } }
  const { violations } = await axe.run()
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes
        .filter(({ target }) => {
          const known = intended[id]
          return !known || !document.querySelector(String(target[0]))?.matches(known)
        })
        .map((node) => `${id} ${node.html.slice(0, 160)} ${node.any[0]?.message ?? ''}`),
    )
}

it.each(['light', 'dark'] as const)('finds nothing serious in the gallery (%s)', async (theme) => {
  const found: string[] = []
  for (const section of ['components', 'tokens', 'icons', 'screens', 'usages']) {
    const page = await web.open(`gallery&section=${section}&theme=${theme}`, { colorScheme: theme })
    await page.getByRole('heading', { name: 'Design system' }).waitFor()
    await page.evaluate(axe)
    found.push(
      ...(await page.evaluate(findAccessibilityProblems, INTENDED_VIOLATIONS)).map(
        (line) => `${section}: ${line}`,
      ),
    )
    await page.close()
  }
  expect(found).toEqual([])
})
