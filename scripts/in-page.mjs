// What reads a web page runs in it, where it gets as the text of a function. Here all files of such a function become a
// part of it: each that is called in-page.ts, and what that imports.

/** A module with the same functions, which need nothing from outside. */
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

/** For esbuild. */
export const inPage = {
  name: 'in-page',
  setup: (build) =>
    build.onLoad({ filter: /[\\/]in-page\.ts$/ }, async ({ path }) => ({
      contents: await functionsOf(path),
      loader: 'js',
    })),
}
