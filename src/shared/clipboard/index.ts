/** Copies of layers and of their looks, as the system's clipboard carries them between files and programs. */
export * from './place.ts'
export * from './plain-look.ts'
export * from './read.ts'
export * from './vuzir-paste.ts'
export * from './write.ts'
