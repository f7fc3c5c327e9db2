const RATE = 8000;

/** The header of a WAV file with this many bytes of sound, one for each 8000th of a second. */
export function wavHeader(bytes: number): Buffer {
  const header = Buffer.from("RIFF....WAVEfmt ....................data....");
  header.writeUInt32LE(bytes + 36, 4);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20); // Uncompressed.
  header.writeUInt16LE(1, 22); // One channel.
  header.writeUInt32LE(RATE, 24);
  header.writeUInt32LE(RATE, 28);
  header.writeUInt16LE(1, 32);
  header.writeUInt16LE(8, 34);
  header.writeUInt32LE(bytes, 40);
  return header;
}

/** A recording of silence. */
export function wav(seconds: number): Buffer {
  return Buffer.concat([wavHeader(seconds * RATE), Buffer.alloc(seconds * RATE, 128)]);
}
