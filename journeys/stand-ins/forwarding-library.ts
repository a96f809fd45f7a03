const headerSize = 0x200;
const sectionStart = 0x1000;

/** A library for 64-bit Windows without any code: its one function is the `target`, such as `advapi32.SystemFunction036`. */
export function forwardingLibrary(name: string, exported: string, target: string): Buffer {
  // The table of what is exported, and behind it three lists of one entry each, and the texts.
  const table = Buffer.alloc(0x200);
  const [addresses, names, ordinals, texts] = [40, 44, 48, 52];
  let end = texts;
  const place = (text: string) => {
    const start = end;
    end += table.write(`${text}\0`, start, 'latin1');
    return sectionStart + start;
  };
  table.writeUInt32LE(place(name), 12);
  for (const [offset, value] of [
    [16, 1], // the first ordinal
    [20, 1], // functions
    [24, 1], // names
    [28, sectionStart + addresses],
    [32, sectionStart + names],
    [36, sectionStart + ordinals],
    [addresses, place(target)], // an address within this table is the name of another library's function
    [names, place(exported)],
  ] as const) {
    table.writeUInt32LE(value, offset);
  }

  const header = Buffer.alloc(headerSize);
  header.write('MZ');
  header.writeUInt32LE(0x40, 0x3c);
  header.write('PE\0\0', 0x40, 'latin1');
  header.writeUInt16LE(0x8664, 0x44); // for x64
  header.writeUInt16LE(1, 0x46); // one section
  header.writeUInt16LE(240, 0x54); // size of the optional header
  header.writeUInt16LE(0x2022, 0x56); // a library
  const optional = 0x58;
  header.writeUInt16LE(0x20b, optional);
  header.writeBigUInt64LE(0x180000000n, optional + 24);
  for (const [offset, value] of [
    [32, 0x1000], // alignment in memory
    [36, 0x200], // alignment in the file
    [56, 0x2000], // size in memory
    [60, headerSize],
    [108, 16], // directories, the first of which is the table
    [112, sectionStart],
    [116, table.length],
  ] as const) {
    header.writeUInt32LE(value, optional + offset);
  }
  header.writeUInt16LE(6, optional + 40); // of the operating system
  header.writeUInt16LE(6, optional + 48); // of the subsystem
  header.writeUInt16LE(3, optional + 68);
  const section = optional + 240;
  header.write('.rdata', section);
  for (const [offset, value] of [
    [8, table.length],
    [12, sectionStart],
    [16, table.length],
    [20, headerSize],
    [36, 0x40000040], // data that can be read
  ] as const) {
    header.writeUInt32LE(value, section + offset);
  }
  return Buffer.concat([header, table]);
}
