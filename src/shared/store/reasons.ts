import { t } from '../i18n/index.ts'

const REASONS: Readonly<Record<string, string>> = {
  ENOENT: "The file's folder is missing",
  ENOTDIR: "The file's folder is missing",
  EACCES: "The file's folder can't be written to",
  EPERM: "The file's folder can't be written to",
  EROFS: "The file's folder can't be written to",
  ENOSPC: 'The disk is full',
  EDQUOT: 'The disk is full',
  EIO: 'The disk has a fault',
}

/** What to tell people in place of a system's own words, such as "ENOENT: no such file or directory, open …". */
export const plainReason = (message: string): string =>
  REASONS[/^([A-Z]+): /.exec(message)?.[1] ?? ''] ?? message

/** What is wrong with a file's bytes is thrown for developers, in their words. */
const OF_BYTES: Record<string, string> = {
  corrupt: 'This file is damaged',
  'unsupported-format': "This isn't a .fig file",
}

/** What people read of a failure, or undefined when it says nothing. */
export function failureText(error: unknown): string | undefined {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown }
  const known = typeof code === 'string' && Object.hasOwn(OF_BYTES, code) ? OF_BYTES[code] : undefined
  if (known) return t(known)
  // the place and the system's reason follow
  if (String(message).startsWith("Couldn't read ")) return t("This file couldn't be read")
  return typeof message === 'string' && message ? t(plainReason(message)) : undefined
}
