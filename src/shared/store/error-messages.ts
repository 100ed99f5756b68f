import { t } from '../i18n/index.ts'

const SYSTEM_ERROR_MESSAGES: Readonly<Record<string, string>> = {
  ENOENT: "The file's folder is missing",
  ENOTDIR: "The file's folder is missing",
  EACCES: "The file's folder can't be written to",
  EPERM: "The file's folder can't be written to",
  EROFS: "The file's folder can't be written to",
  ENOSPC: 'The disk is full',
  EDQUOT: 'The disk is full',
  EIO: 'The disk has a fault',
}

/**
 * Replaces a system error, such as "ENOENT: no such file or directory", by a message that users understand. Other
 * messages are returned unchanged.
 */
export const explainSystemError = (message: string): string =>
  SYSTEM_ERROR_MESSAGES[/^([A-Z]+): /.exec(message)?.[1] ?? ''] ?? message

/**
 * Messages for users, by error code. They replace the messages of errors about a file's contents, which are written for
 * developers.
 */
const FILE_CONTENT_MESSAGES: Record<string, string> = {
  corrupt: 'This file is damaged',
  'unsupported-format': "This isn't a .fig file",
}

/** Returns the message that is shown to users for an error, or undefined if the error contains none. */
export function errorMessageForUsers(error: unknown): string | undefined {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown }
  const known =
    typeof code === 'string' && Object.hasOwn(FILE_CONTENT_MESSAGES, code)
      ? FILE_CONTENT_MESSAGES[code]
      : undefined
  if (known) return t(known)
  // the rest of this message is the path and the system error, which users needn't see
  if (String(message).startsWith("Couldn't read ")) return t("This file couldn't be read")
  return typeof message === 'string' && message ? t(explainSystemError(message)) : undefined
}
