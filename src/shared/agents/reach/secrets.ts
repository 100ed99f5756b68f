/**
 * Names of files and folders that usually contain passwords, keys or tokens. Agents may never read them, whatever the
 * user has allowed.
 */

/** Last parts of the names of files with environment variables, such as "env.production". */
const STAGES = ['local', 'production', 'prod', 'development', 'dev', 'staging', 'stage', 'test']

/** Names of files that may contain secrets. "*" matches any characters. */
export const SECRET_FILES: readonly string[] = [
  ...['.env*', '*.env', '.netrc', '_netrc', '.npmrc', '.pypirc', '.git-credentials', '.pgpass', '.htpasswd'],
  ...['*.pem', '*.key', '*.p12', '*.pfx', '*.crt', '*.cer', '*.der', '*.jks', '*.keystore', '*.ppk'],
  ...STAGES.map((stage) => `*env.${stage}`),
  '*env.*.local',
  // tokens of package registries
  ...['.cargo/credentials*', '.gem/credentials', '.m2/settings*.xml', '.composer/auth.json'],
  ...['id_rsa*', 'id_dsa*', 'id_ecdsa*', 'id_ed25519*', '*.kdbx', '*.keychain', '*.keychain-db'],
]

/** Names of folders whose whole content may be secret. */
export const SECRET_FOLDERS: readonly string[] = [
  ...['.ssh', '.gnupg', '.aws', '.azure', '.kube', '.docker', '.config/gcloud'],
  // token of GitHub's command-line program
  ...['.config/gh', 'GitHub CLI'],
  // folder for .env files
  '.envs',
  ...['.password-store', '.local/share/keyrings', 'Library/Keychains', '1Password', 'Bitwarden'],
  // browser profiles
  ...[
    '.mozilla',
    '.config/google-chrome*',
    '.config/chromium',
    '.config/BraveSoftware',
    '.config/microsoft-edge*',
  ],
  // browser profiles of Snap and Flatpak packages
  ...['snap/chromium', 'snap/brave', '.var/app/org.chromium.Chromium', '.var/app/com.google.Chrome'],
  ...['.var/app/com.brave.Browser', '.var/app/com.microsoft.Edge'],
  ...['Google/Chrome', 'BraveSoftware', 'Microsoft/Edge', 'Library/Safari'],
  ...['Application Support/Firefox', 'Mozilla/Firefox'],
  // accounts of agent programs
  ...['.claude*', '.codex', '.gemini', '.cursor'],
]

const toPathPattern = (name: string) => name.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replaceAll('*', '[^/]*')
const SECRET = new RegExp(
  `(?:^|/)(?:(?:${SECRET_FOLDERS.map(toPathPattern).join('|')})(?:/|$)|(?:${SECRET_FILES.map(toPathPattern).join('|')})$)`,
  'i',
)

/** Whether a file or folder may contain secrets. Symbolic links in the path must already be resolved. */
export const mayHoldSecrets = (path: string): boolean => SECRET.test(path.replaceAll('\\', '/'))
