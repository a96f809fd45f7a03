// What programs of macOS and Windows answer: `node system-program.cjs NAME ARGUMENTS…`.
const { spawnSync } = require('node:child_process');
const { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } = require('node:fs');
const { basename, dirname, join } = require('node:path');
const { fileURLToPath } = require('node:url');

const [name, ...args] = process.argv.slice(2);
const { AMBREL_SHELL_DIALOG_ANSWERS: answers } = process.env;
/** Commands in the sandbox, which need none of this, do not know it. */
const inHome = (file) => join(dirname(answers), file);
const readInput = () => readFileSync(0, 'utf8');

/** The user chooses what the journey has written down for them. */
function nextAnswer() {
  const [next = '[]', ...others] = readFileSync(answers, 'utf8').split('\n').filter(Boolean);
  writeFileSync(answers, others.map((line) => `${line}\n`).join(''));
  return next;
}

function moveToTrash(path) {
  const trash = inHome('trash');
  mkdirSync(trash, { recursive: true });
  renameSync(path, join(trash, basename(path)));
  return '[]';
}

/** Holds what was written last, and gives it to whoever only reads. */
function answerOfClipboard({ markerType, ...written }) {
  const clipboard = inHome('clipboard');
  if (written.fileUrls) written.filePaths = written.fileUrls.map((url) => fileURLToPath(url));
  if (written.filePaths) writeFileSync(clipboard, JSON.stringify(written));
  return existsSync(clipboard) ? readFileSync(clipboard, 'utf8') : '{"filePaths":[]}';
}

const programs = {
  osascript() {
    const request = JSON.parse(readInput());
    if (request.markerType) console.log(answerOfClipboard(request));
    else if (request.task === 'trash') console.log(moveToTrash(request.path));
    else if (request.task === 'open' || request.task === 'save') console.log(nextAnswer());
    else throw new Error(`Nobody has expected this: ${JSON.stringify(request)}`);
  },
  powershell() {
    const script = args.at(-1);
    if (script.includes('::Protect(')) console.log(`protected ${readInput()}`);
    else if (script.includes('::Unprotect(')) console.log(readInput().replace(/^protected /, ''));
    else programs.osascript();
  },
  // The user's browser signs in.
  open: () => fetch(args.at(-1)),
  rundll32: () => programs.open(),
  security() {
    const keychain = inHome('keychain');
    const [command] = args;
    if (command === '-i') writeFileSync(keychain, /-w "(.*)"/.exec(readInput())[1]);
    if (command !== 'find-generic-password') return;
    if (existsSync(keychain)) console.log(readFileSync(keychain, 'utf8'));
    else process.exitCode = 44;
  },
  // It confines nothing.
  'sandbox-exec'() {
    const [, , program, ...rest] = args;
    process.exitCode = spawnSync(program, rest, { stdio: 'inherit' }).status;
  },
  scutil: () => console.log('<dictionary> {\n}'),
};

programs[name]();
