import { parseArgsStringToArgv } from 'string-argv'

/** Splits a command line into the command and its arguments, and handles quotes as a shell does. */
export const splitCommand = (line: string): string[] => parseArgsStringToArgv(line.trim())
