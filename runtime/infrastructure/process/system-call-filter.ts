/**
 * What commands may not ask of the kernel. Its keyrings are one for all of the user's processes, whatever a sandbox hides
 * otherwise, and hold tickets and passwords. The others watch processes, or are ways into the kernel that no command needs.
 */
const refusedCalls = {
  // The numbers of `ptrace`, `add_key`, `request_key`, `keyctl`, `perf_event_open`, `bpf` and `userfaultfd`.
  x86_64: [101, 248, 249, 250, 298, 321, 323, 521 /* `ptrace` of programs with short addresses */],
  i386: [26, 286, 287, 288, 336, 357, 374],
  arm64: [117, 217, 218, 219, 241, 280, 282],
  arm: [26, 309, 310, 311, 364, 386, 388],
};

/** How the kernel names the kind of a call. Most machines also run programs of an older kind, with numbers of its own. */
const kinds: Partial<Record<NodeJS.Architecture, readonly (readonly [kind: number, calls: readonly number[]])[]>> = {
  x64: [
    [0xc000003e, refusedCalls.x86_64],
    [0x40000003, refusedCalls.i386],
  ],
  arm64: [
    [0xc00000b7, refusedCalls.arm64],
    [0x40000028, refusedCalls.arm],
  ],
};

const load = 0x20;
const and = 0x54;
const skipUnlessEqual = 0x15;
const answer = 0x06;
const allow = 0x7fff0000;
const notPermitted = 0x00050001;
/** Programs with short addresses on 64 bit add it to the number. */
const shortAddresses = 0x40000000;

/** The filter as the kernel reads it; none for machines whose numbers are not known. */
export function systemCallFilter(architecture: NodeJS.Architecture = process.arch): Buffer | undefined {
  const known = kinds[architecture];
  if (!known) return undefined;
  const steps = known.flatMap(([kind, calls]) => {
    const ofKind = [
      step(load, 0),
      step(and, ~shortAddresses >>> 0),
      ...calls.flatMap((call) => [step(skipUnlessEqual, call, 1), step(answer, notPermitted)]),
      step(answer, allow),
    ];
    return [step(load, 4), step(skipUnlessEqual, kind, ofKind.length), ...ofKind];
  });
  return Buffer.concat([...steps, step(answer, notPermitted)]);
}

function step(code: number, value: number, skipped = 0): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeUInt16LE(code, 0);
  bytes.writeUInt8(skipped, 3); // when it is not equal
  bytes.writeUInt32LE(value, 4);
  return bytes;
}
