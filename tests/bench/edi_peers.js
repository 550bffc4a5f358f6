// Parses one file with a parser from npm, one callback for each segment or message, and prints the
// seconds that it took. Arguments: the parser and the file.
const fs = require('fs');
const [parser, path] = process.argv.slice(2);
const done = (start, count) => {
  if (!count) throw new Error('nothing was read');
  console.log(Number(process.hrtime.bigint() - start) / 1e9);
};
let count = 0;
const start = process.hrtime.bigint();
if (parser === 'x12-parser') {
  const {X12parser} = require('x12-parser');
  const stream = fs.createReadStream(path).pipe(new X12parser());
  stream.on('data', () => count++).on('end', () => done(start, count));
} else if (parser === 'ts-edifact') {
  const {Parser} = require('ts-edifact/lib/parser.js');
  const {Configuration} = require('ts-edifact/lib/configuration.js');
  const {NullValidator} = require('ts-edifact/lib/validator.js');
  const edifact = new Parser(new Configuration({validator: new NullValidator()}));
  edifact.onCloseSegment = () => count++;
  edifact.updateCharset('UNOC');
  const stream = fs.createReadStream(path, {encoding: 'latin1'});
  // It cannot take a piece that ends with a release character.
  let held = '';
  stream.on('data', (piece) => {
    const text = held + piece;
    let end = text.length;
    while (text[end - 1] === '?') end--;
    held = text.slice(end);
    edifact.write(held ? text.slice(0, end) : text);
  });
  stream.on('end', () => { edifact.end(); done(start, count); });
} else {
  const {Parser} = require('simple-hl7');
  const hl7 = new Parser();
  for (const message of fs.readFileSync(path, 'latin1').split(/(?=MSH\|)/)) {
    count += hl7.parse(message).segments.length;
  }
  done(start, count);
}
