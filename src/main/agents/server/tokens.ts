import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'

export const newToken = (): string => randomBytes(24).toString('base64url')

const digest = (text: string) => createHash('sha256').update(text).digest()

/** Takes the same time for every text. */
export const sameSecret = (a: string, b: string): boolean => timingSafeEqual(digest(a), digest(b))
