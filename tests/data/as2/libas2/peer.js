// libas2 as a second partner, run by hand; the tests replay what it made. It is installed with
//     npm i -E libas2@0.8.2 pkijs@2.1.90 asn1js@2.0.26
//
// node peer.js post URL NAME   posts ORDER and checks the receipt; leaves NAME.request and NAME.mic
// node peer.js serve PORT NAME takes one post of ORDER and answers it; leaves NAME.receipt
// NAME is "signed" or "encrypted", which is signed too. Encrypt for it with UseOAEP.
const assert = require('assert')
const fs = require('fs')
const http = require('http')
const { AS2Composer, AS2Crypto, AS2Parser } = require('libas2')

const ORDER = 'ST*850*0001~\r\nSE*2*0001~\r\n'
const [command, where, name] = process.argv.slice(2)
const encrypted = name === 'encrypted'
const key = file => fs.readFileSync(`${__dirname}/../keys/${file}`, 'ascii')
const mdn = { signing: 'sha-256' }
const agreement = {
  host: {
    name: 'partner', id: 'partner', sign: true, decrypt: encrypted, mdn,
    certificate: key('partner.crt'), privateKey: key('partner.pem').split('-----BEGIN CERT')[0]
  },
  partner: {
    name: 'us', id: 'us', verify: true, encrypt: encrypted, mdn, certificate: key('us.crt')
  }
}

const whole = (pairs, body) => Buffer.concat([
  Buffer.from(pairs.map(([field, value]) => `${field}: ${value}\r\n`).join('') + '\r\n'),
  Buffer.from(body)])

async function read (stream) {
  const blocks = []
  for await (const block of stream) blocks.push(block)
  return AS2Parser.parse(whole(Object.entries(stream.headers), Buffer.concat(blocks)))
}

async function post () {
  const message = { contentType: 'application/edi-x12', filename: 'order.edi', content: ORDER }
  const { headers, body } = await new AS2Composer({ message, agreement }).toRequestOptions(where)
  const request = whole(Object.entries(headers), body)
  let signed = await AS2Parser.parse(request)
  if (encrypted) {
    signed = await signed.decrypt({ cert: key('us.crt'), key: key('us.pem').split('-----BEGIN CERT')[0] })
  }
  const { digest } = await AS2Crypto.verify(signed, { cert: key('partner.crt') }, true)
  const reply = await new Promise(resolve =>
    http.request(where, { method: 'POST', headers }, resolve).end(body))
  const { notification } = await (await read(reply)).dispositionIn({ cert: key('us.crt') })
  assert(notification.disposition.processed && !notification.disposition.description)
  assert.equal(notification.receivedContentMic.mic, digest.toString('base64'))
  fs.writeFileSync(`${name}.request`, request)
  fs.writeFileSync(`${name}.mic`, digest.toString('base64'))
}

function serve () {
  const server = http.createServer(async (request, reply) => {
    const { contentNode, dispositionNode } = await (await read(request)).dispositionOut({ agreement })
    // Its parser keeps the line end of the next delimiter in a part that has no transfer encoding.
    assert([ORDER, ORDER + '\r\n'].includes(contentNode.content.toString()))
    const { headers, body } = await dispositionNode.buildObject()
    fs.writeFileSync(`${name}.receipt`, whole(Object.entries(headers), body))
    // It sends its report with one more line end than it has signed, which OpenSSL refuses too.
    const mended = body.replace('--\r\n\r\n--', '--\r\n--')
    reply.writeHead(200, { ...headers, Connection: 'close' }).end(mended)
    server.close()
  }).listen(Number(where), '127.0.0.1', () => console.log('listening'))
}

({ post, serve })[command]()
