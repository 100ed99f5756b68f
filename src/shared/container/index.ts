export * from './canvas-container.ts'
export { crc32 } from './crc32.ts'
export * from './stored-deflate.ts'
export * from './zip.ts'
