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
 * Returns a message that users understand instead of a system error such as "ENOENT: no such file or directory, open
 * …".
 */
export const explainSystemError = (message: string): string =>
  SYSTEM_ERROR_MESSAGES[/^([A-Z]+): /.exec(message)?.[1] ?? ''] ?? message

/** Messages for errors about a file's contents. The messages in these errors are written for developers. */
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
  // the message continues with the path and the system error, which users needn't see
  if (String(message).startsWith("Couldn't read ")) return t("This file couldn't be read")
  return typeof message === 'string' && message ? t(explainSystemError(message)) : undefined
}
