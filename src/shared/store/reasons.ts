const REASONS: Readonly<Record<string, string>> = {
  ENOENT: "The file's folder is missing",
  EACCES: "The file's folder can't be written to",
  EPERM: "The file's folder can't be written to",
  EROFS: "The file's folder can't be written to",
  EIO: 'The disk has a fault',
}

/** What to tell people in place of a system's own words, such as "ENOENT: no such file or directory, open …". */
export const plainReason = (message: string): string =>
  REASONS[/^([A-Z]+): /.exec(message)?.[1] ?? ''] ?? message
