/** Where people's secrets lie. Agents read there never, whatever else they may read. */

/** After "env.", with or without a dot before it. */
const STAGES = ['local', 'production', 'prod', 'development', 'dev', 'staging', 'stage', 'test']

/** Names of files; a star stands for anything. */
export const SECRET_FILES: readonly string[] = [
  ...['.env*', '*.env', '.netrc', '_netrc', '.npmrc', '.pypirc', '.git-credentials', '.pgpass', '.htpasswd'],
  ...['*.pem', '*.key', '*.p12', '*.pfx', '*.crt', '*.cer', '*.der', '*.jks', '*.keystore', '*.ppk'],
  ...STAGES.map((stage) => `*env.${stage}`),
  '*env.*.local',
  // tokens of package registries
  ...['.cargo/credentials*', '.gem/credentials', '.m2/settings*.xml', '.composer/auth.json'],
  ...['id_rsa*', 'id_dsa*', 'id_ecdsa*', 'id_ed25519*', '*.kdbx', '*.keychain', '*.keychain-db'],
]

/** Names of folders, with all that lies in them. */
export const SECRET_FOLDERS: readonly string[] = [
  ...['.ssh', '.gnupg', '.aws', '.azure', '.kube', '.docker', '.config/gcloud'],
  // GitHub's command line keeps its token there
  ...['.config/gh', 'GitHub CLI'],
  // a folder of .env files
  '.envs',
  ...['.password-store', '.local/share/keyrings', 'Library/Keychains', '1Password', 'Bitwarden'],
  // browsers' profiles
  ...[
    '.mozilla',
    '.config/google-chrome*',
    '.config/chromium',
    '.config/BraveSoftware',
    '.config/microsoft-edge*',
  ],
  // the same, as packages that keep to themselves
  ...['snap/chromium', 'snap/brave', '.var/app/org.chromium.Chromium', '.var/app/com.google.Chrome'],
  ...['.var/app/com.brave.Browser', '.var/app/com.microsoft.Edge'],
  ...['Google/Chrome', 'BraveSoftware', 'Microsoft/Edge', 'Library/Safari'],
  ...['Application Support/Firefox', 'Mozilla/Firefox'],
  // other agents' accounts
  ...['.claude*', '.codex', '.gemini', '.cursor'],
]

const pattern = (name: string) => name.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replaceAll('*', '[^/]*')
const SECRET = new RegExp(
  `(?:^|/)(?:(?:${SECRET_FOLDERS.map(pattern).join('|')})(?:/|$)|(?:${SECRET_FILES.map(pattern).join('|')})$)`,
  'i',
)

/** Of a real path, with all links followed. */
export const mayHoldSecrets = (path: string): boolean => SECRET.test(path.replaceAll('\\', '/'))
