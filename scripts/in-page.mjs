// Some functions read web pages for agents. They are sent to the page as text, so they can't import anything there.
// This script bundles each file called in-page.ts with its imports, so that its functions contain all code they need.

/** Returns the source of a module with the same functions, each of which contains all code that it needs. */
export async function functionsOf(path) {
  const { build } = await import('esbuild')
  const { outputFiles, metafile } = await build({
    entryPoints: [path],
    bundle: true,
    write: false,
    metafile: true,
    format: 'esm',
    target: 'es2023',
    logLevel: 'warning',
  })
  const [{ exports }] = Object.values(metafile.outputs)
  const body = outputFiles[0].text.replace(/export \{[^}]*\};\s*$/, '')
  return exports
    .map((name) => `export function ${name}(...given) {\n${body}\nreturn ${name}(...given)\n}`)
    .join('\n')
}

/** An esbuild plugin that converts all files called in-page.ts with `functionsOf`. */
export const inPage = {
  name: 'in-page',
  setup: (build) =>
    build.onLoad({ filter: /[\\/]in-page\.ts$/ }, async ({ path }) => ({
      contents: await functionsOf(path),
      loader: 'js',
    })),
}
