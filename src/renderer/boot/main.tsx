/** The one page document chooses its application from the address's query flags. */
const pages: Record<string, () => Promise<unknown>> = import.meta.glob('../*/index.tsx')

const flags = new URLSearchParams(location.search)
const folders: Record<string, string> = { files: 'home', tabbar: 'tabs', newtab: 'home' }
const flag = [...flags.keys()].find((name) => pages[`../${folders[name] ?? name}/index.tsx`])

if (flag) {
  await pages[`../${folders[flag] ?? flag}/index.tsx`]()
} else {
  const list = document.createElement('ul')
  for (const path of Object.keys(pages)) {
    const name = path.split('/')[1]
    const link = Object.assign(document.createElement('a'), { href: `?${name}`, textContent: name })
    list.append(Object.assign(document.createElement('li'), {}))
    list.lastElementChild?.append(link)
  }
  document.getElementById('root')?.append(list)
}
