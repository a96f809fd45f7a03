/**
 * What commands may not ask of the kernel. Its keyrings are one for all of the user's processes, whatever a sandbox hides
 * otherwise, and hold tickets and passwords. The others watch processes, or are ways into the kernel that no command needs.
 */
const refusedCalls = {
  // The numbers of `ptrace`, `add_key`, `request_key`, `keyctl`, `perf_event_open`, `bpf`, `userfaultfd` and `io_uring_setup`.
  x86_64: [101, 248, 249, 250, 298, 321, 323, 425, 521 /* `ptrace` of programs with short addresses */],
  i386: [26, 286, 287, 288, 336, 357, 374, 425],
  arm64: [117, 217, 218, 219, 241, 280, 282, 425],
  arm: [26, 309, 310, 311, 364, 386, 388, 425],
};

interface CallKind {
  /** How the kernel names it. */
  kind: number;
  refused: readonly number[];
  /** The number of `socket`. */
  socket: number;
}

/** Most machines also run programs of an older kind, with numbers of its own. */
const kinds: Partial<Record<NodeJS.Architecture, readonly CallKind[]>> = {
  x64: [
    { kind: 0xc000003e, refused: refusedCalls.x86_64, socket: 41 },
    { kind: 0x40000003, refused: refusedCalls.i386, socket: 359 },
  ],
  arm64: [
    { kind: 0xc00000b7, refused: refusedCalls.arm64, socket: 198 },
    { kind: 0x40000028, refused: refusedCalls.arm, socket: 281 },
  ],
};
/** The number of `socketcall`, by which the older kinds open sockets, too, without showing the filter which. */
const otherWayToSockets = 102;

const load = 0x20;
const and = 0x54;
const skipUnlessEqual = 0x15;
const answer = 0x06;
const allow = 0x7fff0000;
const notPermitted = 0x00050001;
const unknownFamily = 0x00050061;
const unixFamily = 1;
/** Programs with short addresses on 64 bit add it to the number. */
const shortAddresses = 0x40000000;

/**
 * The filter as the kernel reads it; none for machines whose numbers are not known. A command that shares the network of
 * this machine also shares the names by which its programs reach each other: through that of the screen it could read all
 * that the user types. So it opens no sockets of that kind.
 */
export function systemCallFilter({
  sharesNetwork = false,
  architecture = process.arch,
}: {
  sharesNetwork?: boolean;
  architecture?: NodeJS.Architecture;
} = {}): Buffer | undefined {
  const known = kinds[architecture];
  if (!known) return undefined;
  const steps = known.flatMap(({ kind, refused, socket }, index) => {
    const calls = sharesNetwork && index > 0 ? [...refused, otherWayToSockets] : refused;
    const ofKind = [
      step(load, 0),
      step(and, ~shortAddresses >>> 0),
      ...calls.flatMap((call) => [step(skipUnlessEqual, call, 1), step(answer, notPermitted)]),
      ...(sharesNetwork ? refuseUnixSockets(socket) : []),
      step(answer, allow),
    ];
    return [step(load, 4), step(skipUnlessEqual, kind, ofKind.length), ...ofKind];
  });
  return Buffer.concat([...steps, step(answer, notPermitted)]);
}

function refuseUnixSockets(socket: number): Buffer[] {
  const firstArgument = 16;
  const ofSocket = [step(load, firstArgument), step(skipUnlessEqual, unixFamily, 1), step(answer, unknownFamily)];
  return [step(skipUnlessEqual, socket, ofSocket.length), ...ofSocket];
}

function step(code: number, value: number, skipped = 0): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeUInt16LE(code, 0);
  bytes.writeUInt8(skipped, 3); // when it is not equal
  bytes.writeUInt32LE(value, 4);
  return bytes;
}
