import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  randomBytes,
  timingSafeEqual,
} from 'node:crypto'
import { readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { hash, verify } from '@node-rs/argon2'
import { randomText } from '../src/shared/cloud/keys.ts'
import { isKey, SettingError } from './settings.ts'

export const random = (length: number): string => randomText(length, (bytes) => crypto.getRandomValues(bytes))

/** Tokens and codes are stored as this: they are long and random, so nothing slower is needed. */
export const fingerprint = (secret: string): string => createHash('sha256').update(secret).digest('hex')

const COST = { memoryCost: 19 * 1024, timeCost: 2, parallelism: 1 }

/** For what people choose themselves. */
export const hashPassword = (password: string): Promise<string> => hash(password, COST)

let nobodys: Promise<string> | undefined
/** Takes as long when there is nothing to compare with, so that the time tells nobody who has an account. */
export async function passwordFits(password: string, stored: string | null | undefined): Promise<boolean> {
  nobodys ??= hashPassword(random(20))
  const fits = await verify(stored ?? (await nobodys), password)
  return fits && Boolean(stored)
}

/** What the master key protects. */
export interface Vault {
  /** Tells master keys apart, and nothing about them. */
  readonly keyName: string
  /** A text that only this service can have written, good until `expiresAt`. `purpose` keeps kinds apart. */
  sign(purpose: string, data: unknown, expiresAt: number): string
  /** Its data; null for what is forged, changed, of another purpose or too old. */
  check<T>(purpose: string, text: string, now: number): T | null
  /** For secrets that must be read again. */
  seal(text: string): string
  open(sealed: string): string
}

export async function openVault(folder: string, hex: string | null): Promise<Vault> {
  const key = Buffer.from(hex ?? (await keptKey(join(folder, 'key'))), 'hex')
  // the key's name stands with what it sealed, so that it can be changed one day
  const name = fingerprint(`name of ${key.toString('hex')}`).slice(0, 8)
  const mac = (purpose: string, body: string) =>
    createHmac('sha256', key).update(`${purpose}\n${body}`).digest('base64url')

  return {
    keyName: name,
    sign(purpose, data, expiresAt) {
      const body = Buffer.from(JSON.stringify([expiresAt, data])).toString('base64url')
      return `${body}.${mac(purpose, body)}`
    },
    check(purpose, text, now) {
      const [body, signature = ''] = text.split('.')
      const [given, right] = [Buffer.from(signature), Buffer.from(mac(purpose, body))]
      if (given.length !== right.length || !timingSafeEqual(given, right)) return null
      const [expiresAt, data] = JSON.parse(Buffer.from(body, 'base64url').toString())
      return expiresAt > now ? data : null
    },
    seal(text) {
      const nonce = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', key, nonce)
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return `${name}.${Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString('base64url')}`
    },
    open(text) {
      const [by, body] = text.split('.')
      if (by !== name) throw new Error('Sealed with another key')
      const bytes = Buffer.from(body, 'base64url')
      const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, 12))
      decipher.setAuthTag(bytes.subarray(12, 28))
      return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString()
    },
  }
}

async function keptKey(path: string): Promise<string> {
  try {
    const key = (await readFile(path, 'utf8')).trim()
    // an empty key would sign as well, for everybody
    if (isKey(key)) return key
    throw new SettingError(
      `${path} holds no key any more. Put back a copy of it: without it nobody with a second factor can log in. Where nobody has one, delete the file and start again.`,
    )
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    const key = randomBytes(32).toString('hex')
    // whole or not there, even where the disk is full
    await writeFile(`${path}.new`, key, { mode: 0o600, flush: true })
    await rename(`${path}.new`, path)
    return key
  }
}
