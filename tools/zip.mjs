/// A ZIP archive of packed files, the same bytes at every build. What gzip makes of a file has all that it needs: ten
/// bytes of a header, the data, and at the end its CRC-32 and size.
export function zip(files) {
    const written = [], directory = [];
    let position = 0;
    const write = piece => {
        written.push(piece);
        position += piece.length;
    };
    const numbers = (...pairs) => Buffer.concat(pairs.map(([bytes, value]) => {
        const number = Buffer.alloc(bytes);
        number.writeUIntLE(value, 0, bytes);
        return number;
    }));
    for (const [name, packed] of files) {
        const data = packed.subarray(10, -8), checksum = packed.subarray(-8, -4), size = packed.subarray(-4);
        const about = Buffer.concat([
            numbers([2, 20], [2, 0], [2, 8], [2, 0], [2, 0x5c21]), checksum, numbers([4, data.length]), size,
            numbers([2, name.length], [2, 0]),
        ]);
        directory.push(Buffer.from('PK\x01\x02'), numbers([2, 20]), about,
                       numbers([2, 0], [2, 0], [2, 0], [4, 0], [4, position]), Buffer.from(name));
        for (const piece of [Buffer.from('PK\x03\x04'), about, Buffer.from(name), data]) write(piece);
    }
    const begin = position;
    directory.forEach(write);
    write(Buffer.from('PK\x05\x06'));
    write(numbers([4, 0], [2, files.length], [2, files.length], [4, position - 4 - begin], [4, begin], [2, 0]));
    return Buffer.concat(written);
}
