/** Reads the bit codes of DWG data, most significant bit first. Reading past the end throws. */
export class Bits {
  private readonly bytes: Uint8Array
  /**
   * Counts bits, not bytes: at 10, the next bit is in byte 1, shifted down by 7 - 2 = 5.
   */
  private position = 0

  constructor(bytes: Uint8Array) {
    this.bytes = bytes
  }

  b(): number {
    const byte = this.bytes[this.position >> 3]
    // Comes before the position moves, so a failed read of a bit doesn't advance it.
    if (byte === undefined) throw new RangeError('The bits end early.')
    return (byte >> (7 - (this.position++ & 7))) & 1
  }

  bb(): number {
    return (this.b() << 1) | this.b()
  }

  rc(): number {
    let byte = 0
    for (let i = 0; i < 8; i++) byte = (byte << 1) | this.b()
    return byte
  }

  rs(): number {
    return this.rc() | (this.rc() << 8)
  }

  rl(): number {
    // The shift by 16 can set the sign bit; `>>> 0` turns the result back into 0 to 4294967295.
    return (this.rs() | (this.rs() << 16)) >>> 0
  }

  rd(): number {
    const image = new Uint8Array(8)
    for (let i = 0; i < 8; i++) image[i] = this.rc()
    return toDouble(image)
  }

  /**
   * Two bits choose the form: 16 bits in full, a single byte, or the values 0 and 256 with nothing
   * after them.
   */
  bs(): number {
    const kind = this.bb()
    if (kind === 0) return this.rs()
    if (kind === 1) return this.rc()
    return kind === 2 ? 0 : 256
  }

  bl(): number {
    const kind = this.bb()
    if (kind === 0) return this.rl()
    if (kind === 1) return this.rc()
    if (kind === 2) return 0
    throw new RangeError('No such whole number.')
  }

  bd(): number {
    const kind = this.bb()
    if (kind === 0) return this.rd()
    if (kind === 1) return 1
    if (kind === 2) return 0
    throw new RangeError('No such number.')
  }

  /** A number stored as the bytes in which it differs from `previous`. */
  dd(previous: number): number {
    const kind = this.bb()
    if (kind === 0) return previous
    if (kind === 3) return this.rd()
    const image = new Uint8Array(8)
    new DataView(image.buffer).setFloat64(0, previous, true)
    // Bytes 4 and 5 come before 0 to 3 in the data, so this order matters. Bytes 6 and 7, with the
    // sign and exponent, stay those of `previous`.
    if (kind === 2) {
      image[4] = this.rc()
      image[5] = this.rc()
    }
    for (let i = 0; i < 4; i++) image[i] = this.rc()
    return toDouble(image)
  }
}

const toDouble = (image: Uint8Array): number =>
  new DataView(image.buffer, image.byteOffset).getFloat64(0, true)
