// Types for scripts that are plain JavaScript, because they run before any package is installed.
declare module '*/build.mjs' {
  // The compiler doesn't compare these signatures with the script, so a changed export has to be
  // changed here by hand too.
  export const out: string
  export function buildAll(): Promise<void>
}
/**
 * The `*` stands for whatever path comes before the slash, so importers in different folders get
 * the same types.
 */
declare module '*/dictionaries.mjs' {
  export function sortedDictionary(text: string): string
}
declare module '*/in-page.mjs' {
  export function functionsOf(path: string): Promise<string>
}
declare module '*/serve.mjs' {
  export function serve(folder: string, port?: number): Promise<{ address: string; stop(): Promise<void> }>
}
declare module '*/setup.mjs' {
  export const root: string
  export const TOOLS: Record<string, object>
  export function findBrowser(): string | null
  // Unlike `findBrowser`, its type excludes null, so callers can use the result without a check.
  export function needBrowser(): string
  export function installCommand(names: string[]): string
  export function missingTools(...names: string[]): string[]
  export function provideTools(options: { withServers: boolean }): string[]
  export function installPackages(folder?: string): void
}
