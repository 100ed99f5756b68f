/**
 * Clipboard formats for copied layers and copied layer properties, as exchanged between files and
 * applications.
 */
export * from './paste-position.ts'
export * from './read.ts'
export * from './strip-references.ts'
export * from './vuzir-paste.ts'
export * from './write.ts'
