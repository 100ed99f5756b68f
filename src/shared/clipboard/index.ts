/**
 * Clipboard formats for copied layers and copied layer properties, as exchanged between files and
 * applications.
 */
export * from './place.ts'
export * from './plain-look.ts'
export * from './read.ts'
export * from './vuzir-paste.ts'
export * from './write.ts'
