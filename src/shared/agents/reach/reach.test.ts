import { expect, test } from 'vitest'
import { isRepoName, normalizeAllowedHost } from './hosts.ts'
import { mayHoldSecrets } from './secrets.ts'

test.each([
  ['localhost:5173', 'localhost:5173'],
  ['HTTP://DEV.Example:80/path', 'dev.example'],
  [' 192.168.0.4 ', '192.168.0.4'],
  ['ftp://localhost', null],
  ['http://a:b@localhost', null],
  ['', null],
  ['a'.repeat(261), null],
])('“%s” allows %s', (text, host) => expect(normalizeAllowedHost(text)).toBe(host))

test.each([
  ['ada/engine', true],
  ['ada/.github', true],
  ['ada', false],
  ['ada/..', false],
  ['-ada/x', false],
  ['a/b/c', false],
])('%s is a repository: %s', (name, is) => expect(isRepoName(name)).toBe(is))

test.each([
  ['/home/ada/site/.env.local', true],
  ['C:\\Users\\Ada\\.SSH\\config', true],
  ['/home/ada/.config/gcloud/x.json', true],
  ['/home/ada/.claude.json', true],
  ['/home/ada/site/prod.env', true],
  ['/home/ada/.config/gh/hosts.yml', true],
  ['C:\\Users\\Ada\\AppData\\Roaming\\Mozilla\\Firefox\\Profiles\\a\\logins.json', true],
  ['/home/ada/site/server.KEY', true],
  ['/home/ada/site/.envs/.production/.web', true],
  ['/home/ada/site/prod.env.local', true],
  ['/home/ada/site/env.production', true],
  ['/home/ada/.cargo/credentials.toml', true],
  ['/home/ada/snap/chromium/common/chromium/Default/Cookies', true],
  ['/home/ada/site/src/env.test.ts', false],
  ['/home/ada/site/keyboard.png', false],
  ['/home/ada/environment/.envelope/x', false],
  ['/home/ada/.config/ghostty/config', false],
])('%s may hold secrets: %s', (path, may) => expect(mayHoldSecrets(path)).toBe(may))
