import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { chown, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { connect } from 'node:net'
import { tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { CreateBucketCommand, S3Client } from '@aws-sdk/client-s3'
import { findPostgres, missingTools } from '../../scripts/setup.mjs'
import { parseBucketUrl } from '../engines/s3.ts'
import { findFreePort } from './service-process.ts'

const run = promisify(execFile)

/** Whether PostgreSQL and an S3-compatible object store are installed, to test the service with them */
export const areServersInstalled = (): boolean =>
  missingTools('PostgreSQL', 'Swift', 'memcached').length === 0

export interface Servers {
  /** URL of the database server, without the name of a database */
  database: string
  /** URL of the object store, without a bucket. It contains an empty bucket called "files". */
  objects: string
  stop(): Promise<void>
}

async function waitForPort(port: number, process: ChildProcess, name: string): Promise<void> {
  for (let tries = 0; tries < 1800; tries++) {
    if (process.exitCode !== null) throw new Error(`${name} ended with ${process.exitCode}`)
    const isOpen = await new Promise<boolean>((done) => {
      const socket = connect(port, '127.0.0.1', () => done(true))
      socket.on('error', () => done(false))
      socket.on('connect', () => socket.destroy())
    })
    if (isOpen) return
    await new Promise((done) => setTimeout(done, 100))
  }
  throw new Error(`${name} doesn’t open its port`)
}

/**
 * Starts a database server and an object store in a temporary folder. `stop` ends them and deletes the folder. `isSafe`
 * makes the database wait until data is on the disk, which is slower.
 */
export async function startDatabaseAndObjectStore({ isSafe = false } = {}): Promise<Servers> {
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-servers-'))
  const started: ChildProcess[] = []
  const start = (program: string, args: string[], who = {}) => {
    const server = spawn(program, args, { stdio: ['ignore', 'ignore', 'inherit'], ...who })
    started.push(server)
    return server
  }
  // If a test run is interrupted, `stop` isn't called, so kill the servers when this process exits.
  const kill = () => {
    for (const server of started) server.kill('SIGKILL')
  }
  process.once('exit', kill)
  const stop = async () => {
    process.off('exit', kill)
    await Promise.all(
      started.map(
        (server) =>
          new Promise<void>((done) => {
            if (server.exitCode !== null || server.signalCode !== null) return done()
            server.once('exit', () => done())
            server.kill('SIGKILL')
          }),
      ),
    )
    await rm(folder, { recursive: true, force: true })
  }
  try {
    const [database, objects] = await Promise.all([
      startPostgres(join(folder, 'postgres'), start, isSafe),
      startSwiftObjectStore(join(folder, 'swift'), start),
    ])
    const { id, secret, endpoint, region } = parseBucketUrl(`${objects}/files`)!
    const client = new S3Client({
      endpoint,
      region,
      credentials: { accessKeyId: id, secretAccessKey: secret },
      forcePathStyle: true,
    })
    await client.send(new CreateBucketCommand({ Bucket: 'files' }))
    return { database, objects, stop }
  } catch (error) {
    await stop()
    throw error
  }
}

type StartServer = (program: string, args: string[], who?: object) => ChildProcess

async function startPostgres(
  dataFolder: string,
  startProcess: StartServer,
  syncsToDisk: boolean,
): Promise<string> {
  const programs = findPostgres()!
  await mkdir(dataFolder, { recursive: true })
  // PostgreSQL refuses to run as root, so start it as the user "postgres".
  const who: { uid?: number; gid?: number } = {}
  if (process.getuid?.() === 0) {
    for (const name of ['u', 'g'] as const)
      who[name === 'u' ? 'uid' : 'gid'] = Number((await run('id', [`-${name}`, 'postgres'])).stdout)
    await chown(dataFolder, who.uid!, who.gid!)
    await run('chmod', ['o+x', join(dataFolder, '..')])
  }
  await run(
    join(programs, 'initdb'),
    ['-D', dataFolder, '-U', 'mirelo', '-A', 'trust', '-E', 'UTF8', '--locale=C.UTF-8', '--no-sync'],
    who,
  )
  const port = await findFreePort()
  const settings = {
    port,
    listen_addresses: '127.0.0.1',
    unix_socket_directories: '',
    // Each service opens up to 22 connections, and a large machine runs many tests at once.
    max_connections: 2000,
    fsync: syncsToDisk ? 'on' : 'off',
    log_min_messages: 'fatal',
    log_min_error_statement: 'panic',
  }
  const args = Object.entries(settings).flatMap(([name, value]) => ['-c', `${name}=${value}`])
  const server = startProcess(join(programs, 'postgres'), ['-D', dataFolder, ...args], who)
  await waitForPort(port, server, 'PostgreSQL')
  return `postgres://mirelo@127.0.0.1:${port}`
}

/** Starts the object store Swift with a single disk and its S3 interface. Returns the URL with the login. */
async function startSwiftObjectStore(folder: string, startProcess: StartServer): Promise<string> {
  await mkdir(join(folder, 'disks/one'), { recursive: true })
  const ports = { account: 0, container: 0, object: 0, proxy: 0, memory: 0 }
  for (const name of Object.keys(ports) as (keyof typeof ports)[]) ports[name] = await findFreePort()
  const common = `bind_ip = 127.0.0.1\nuser = ${userInfo().username}\nswift_dir = ${folder}\nworkers = 0\nlog_level = ERROR\nlog_statsd_host =\n`
  const kinds = ['account', 'container', 'object'] as const
  await Promise.all(
    kinds.map(async (kind) => {
      const builder = join(folder, `${kind}.builder`)
      const build = (...args: string[]) => run('swift-ring-builder', [builder, ...args])
      await build('create', '4', '1', '0')
      await build('add', `r1z1-127.0.0.1:${ports[kind]}/one`, '1')
      await build('rebalance')
      await writeFile(
        join(folder, `${kind}.conf`),
        `[DEFAULT]\n${common}bind_port = ${ports[kind]}\ndevices = ${join(folder, 'disks')}\nmount_check = false\ndisable_fallocate = true\n
[pipeline:main]\npipeline = ${kind}-server\n
[app:${kind}-server]\nuse = egg:swift#${kind}\n`,
      )
    }),
  )
  await writeFile(
    join(folder, 'proxy.conf'),
    `[DEFAULT]\n${common}bind_port = ${ports.proxy}\n
[pipeline:main]\npipeline = catch_errors gatekeeper cache s3api tempauth bulk slo proxy-server\n
[app:proxy-server]\nuse = egg:swift#proxy\nallow_account_management = true\naccount_autocreate = true\n
[filter:catch_errors]\nuse = egg:swift#catch_errors\n
[filter:gatekeeper]\nuse = egg:swift#gatekeeper\n
[filter:cache]\nuse = egg:swift#memcache\nmemcache_servers = 127.0.0.1:${ports.memory}\n
[filter:s3api]\nuse = egg:swift#s3api\nlocation = us-east-1\n
[filter:tempauth]\nuse = egg:swift#tempauth\nuser_mirelo_service = secret .admin\n
[filter:bulk]\nuse = egg:swift#bulk\n
[filter:slo]\nuse = egg:swift#slo\n`,
  )
  startProcess('memcached', ['-l', '127.0.0.1', '-p', String(ports.memory), '-u', userInfo().username])
  await Promise.all(
    ([...kinds, 'proxy'] as const).map((kind) =>
      waitForPort(
        ports[kind],
        startProcess(`swift-${kind}-server`, [join(folder, `${kind}.conf`)]),
        `Swift’s ${kind} server`,
      ),
    ),
  )
  return `http://mirelo%3Aservice:secret@127.0.0.1:${ports.proxy}`
}
