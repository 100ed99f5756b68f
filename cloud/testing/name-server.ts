import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'

/** DNS record type for text */
const TXT_TYPE = 16
/** DNS response code for a domain that doesn't exist */
const NO_SUCH_DOMAIN = 3

/**
 * Starts a DNS server for tests. `records` contains the texts of its TXT records by domain. It has no other records.
 */
export async function startNameServer(records: Map<string, string[]>) {
  const socket = createSocket('udp4')
  socket.on('message', (question, { port, address }) => {
    let at = 12
    const labels: string[] = []
    for (let length = question[at]; length; length = question[at]) {
      labels.push(question.toString('latin1', at + 1, at + 1 + length))
      at += length + 1
    }
    const asked = question.subarray(12, at + 5)
    const texts =
      (question.readUInt16BE(at + 1) === TXT_TYPE && records.get(labels.join('.').toLowerCase())) || []
    const head = Buffer.alloc(12)
    question.copy(head, 0, 0, 2)
    head.writeUInt16BE(texts.length > 0 ? 0x8180 : 0x8180 | NO_SUCH_DOMAIN, 2)
    head.writeUInt16BE(1, 4)
    head.writeUInt16BE(texts.length, 6)
    const answers = texts.map((text) => {
      const parts = text.match(/.{1,255}/g) ?? ['']
      const data = Buffer.concat(parts.map((part) => Buffer.from([part.length, ...Buffer.from(part)])))
      const start = Buffer.alloc(12)
      // 0xc00c refers to the domain name in the question, so that the answer needn't repeat it.
      start.writeUInt16BE(0xc00c, 0)
      start.writeUInt16BE(TXT_TYPE, 2)
      start.writeUInt16BE(1, 4)
      start.writeUInt32BE(1, 6)
      start.writeUInt16BE(data.length, 10)
      return Buffer.concat([start, data])
    })
    socket.send(Buffer.concat([head, asked, ...answers]), port, address)
  })
  socket.bind(0, '127.0.0.1')
  await once(socket, 'listening')
  return {
    address: `127.0.0.1:${(socket.address() as AddressInfo).port}`,
    stop: () => socket.close(),
  }
}
