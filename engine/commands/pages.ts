/*
 * Adds, deletes and duplicates pages as commands. Each one finds its page, writes through
 * `steps.write` and switches the shown page where needed, so that a new page comes into view and a
 * deleted one is left first. Adding and duplicating return the key of the new page, which
 * `runCommand` passes on as `created`.
 */
import { optional, text } from '../../src/shared/calls/arguments.ts'
import { DEFAULT_PAGE_COLOR } from '../../src/shared/document/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import { defineCommand } from './command.ts'
import { addCopiedMeasurements } from './moved-measurements.ts'

function requireVisiblePage(engine: EngineInstance, pageId: string | undefined): DocNode {
  const page = pageId === undefined ? engine.page : engine.doc.node(pageId)
  // hidden pages contain the file's variables, styles and components, so commands don't apply to them
  if (!page || !engine.doc.pages.includes(page)) engine.refuse({ code: 'not-found' })
  return page!
}

/** Returns the index after a page among the document's children, which include hidden pages. */
const indexAfterPage = (it: EngineInstance, page: DocNode | undefined) =>
  page ? it.doc.root!.nodes.indexOf(page) + 1 : 0

const always = () => true
const PAGE_ARGS = { page: optional(text('its id; else the one shown')) }

export const pageCommands: Record<string, Command> = {
  CREATE_PAGE: defineCommand(
    'Add page',
    { name: optional(text()) },
    (it, { name }) => {
      const pages = it.doc.pages
      // number new pages after the highest "Page N", ignoring pages with other names
      const numbers = pages.flatMap(({ rec }) => Number(/^Page (\d+)$/.exec(rec.name ?? '')?.[1] ?? []))
      // Gaps aren't filled: next to "Page 2" and "Page 7", the new page becomes "Page 8".
      const number = numbers.length > 0 ? Math.max(...numbers) + 1 : pages.length + 1
      const page = it.steps.write!.create(
        it.doc.root!,
        {
          type: 'CANVAS',
          name: name || `Page ${number}`,
          backgroundColor: DEFAULT_PAGE_COLOR,
          backgroundEnabled: true,
        },
        indexAfterPage(it, pages.at(-1)),
      )
      it.showPage(page)
      return [page.key]
    },
    always,
  ),
  DELETE_PAGE: defineCommand(
    'Delete page',
    PAGE_ARGS,
    (it, args) => {
      const page = requireVisiblePage(it, args.page)
      const pages = it.doc.pages
      if (pages.length < 2) it.refuse({ code: 'last-page' })
      const at = pages.indexOf(page)
      // Shows the next page, or the previous one if the last is deleted; one of them exists, as
      // there are at least two pages here. Switching before the removal keeps the engine from
      // showing a page that has left the document.
      if (it.page === page) it.showPage(pages[at + 1] ?? pages[at - 1]!)
      it.steps.write!.remove(page)
    },
    (it) => it.doc.pages.length > 1,
  ),
  DUPLICATE_PAGE: defineCommand(
    'Duplicate page',
    PAGE_ARGS,
    (it, args) => {
      const page = requireVisiblePage(it, args.page)
      const write = it.steps.write!
      const [copy] = write.copy([page], it.doc.root!, indexAfterPage(it, page))
      write.set(copy!, { name: `${page.get('name')} copy` })
      // The copy's whole list is passed in as copied, so it is rebuilt with new ids rather than
      // doubled. With the original's ids, a search by id across pages could find the wrong page.
      addCopiedMeasurements(write, copy!, copy!.rec.annotationMeasurements ?? [])
      it.showPage(copy!)
      return [copy!.key]
    },
    always,
  ),
}
