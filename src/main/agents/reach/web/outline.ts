export interface Outline {
  title: string
  description: string
  headings: string[]
  text: string
  /** Whether the page has more text than `text` contains. */
  cut: boolean
  links: { text: string; href: string }[]
}

/** Runs in the page. Returns its text, headings and links, without invisible ones. */
export function outline(maxTextLength: number, maxLinks: number): Outline {
  const line = (text: string | null | undefined, most: number) =>
    (text ?? '').replace(/\s+/g, ' ').trim().slice(0, most)
  const isSeen = (element: Element) =>
    element.checkVisibility({ visibilityProperty: true, opacityProperty: true })
  const meta = document.querySelector('meta[name="description" i], meta[property="og:description"]')
  const text = (document.body?.innerText ?? '')
    .replace(/[^\S\n]+/g, ' ')
    .replace(/\s*\n\s*\n\s*/g, '\n\n')
    .trim()
  const links = new Map<string, { text: string; href: string }>()
  for (const link of document.querySelectorAll<HTMLAnchorElement>('a[href]')) {
    if (links.size >= maxLinks) break
    if (!/^https?:/.test(link.href) || links.has(link.href) || !isSeen(link)) continue
    links.set(link.href, { text: line(link.innerText || link.ariaLabel, 120), href: link.href.slice(0, 500) })
  }
  return {
    title: line(document.querySelector('title')?.textContent, 300),
    description: line(meta?.getAttribute('content'), 500),
    headings: [...document.querySelectorAll<HTMLElement>('h1, h2, h3')]
      .filter(isSeen)
      .map((heading) => line(heading.innerText, 200))
      .filter(Boolean)
      .slice(0, 100),
    text: text.slice(0, maxTextLength),
    cut: text.length > maxTextLength,
    links: [...links.values()],
  }
}

/**
 * Runs in the page. Scrolls through it once, because images often load only when they come into view. Returns the
 * page's height in px.
 */
export async function wholeHeight(maxHeight: number): Promise<number> {
  const root = document.scrollingElement ?? document.documentElement
  const step = Math.max(200, innerHeight * 0.8)
  for (let y = 0; y < Math.min(maxHeight, root.scrollHeight); y += step) {
    scrollTo({ top: y, behavior: 'instant' })
    await new Promise((done) => setTimeout(done, 60))
  }
  scrollTo({ top: 0, behavior: 'instant' })
  const pictures = [...document.images].filter((picture) => !picture.complete)
  const loaded = pictures.map((picture) => picture.decode().catch(() => {}))
  await Promise.race([Promise.all(loaded), new Promise((done) => setTimeout(done, 3000))])
  return Math.min(maxHeight, root.scrollHeight)
}
