// Small Word files and PDFs, written without the code that reads them.
import { crc32, deflateRawSync, deflateSync } from "node:zlib";

export interface ZipEntry {
  readonly name: string;
  readonly content: string | Uint8Array;
  readonly stored?: boolean;
  readonly flags?: number;
  /** A size to claim in place of the true one. */
  readonly size?: number;
}

export function zipOf(entries: readonly ZipEntry[], comment = ""): Uint8Array<ArrayBuffer> {
  const bodies: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const entry of entries) {
    const name = Buffer.from(entry.name);
    const content = Buffer.from(entry.content);
    const data = entry.stored ? content : deflateRawSync(content);
    // Local header and directory share these bytes, so a claimed `flags` or `size` reads the same
    // in both, while the checksum and the compressed length stay true. Method 8 is deflate, and 0
    // means stored.
    const fields = Buffer.concat([
      uint16(20, entry.flags ?? 0, entry.stored ? 0 : 8, 0, 0),
      uint32(crc32(content), data.length, entry.size ?? content.length),
      uint16(name.length, 0),
    ]);
    const body = Buffer.concat([uint32(0x04034b50), fields, name, data]);
    bodies.push(body);
    directory.push(
      uint32(0x02014b50),
      uint16(20),
      fields,
      uint16(0, 0, 0),
      uint32(0, offset),
      name,
    );
    // The directory entry above took `offset` before this step, so it points at the start of the
    // entry's own local header.
    offset += body.length;
  }
  const listing = Buffer.concat(directory);
  const end = [
    uint32(0x06054b50),
    uint16(0, 0, entries.length, entries.length),
    uint32(listing.length, offset),
    uint16(Buffer.byteLength(comment)),
    Buffer.from(comment),
  ];
  return new Uint8Array(Buffer.concat([...bodies, listing, ...end]));
}

/**
 * The text goes in as it is, so `&` and `<` must come escaped.
 */
export const paragraph = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;

export const documentXml = (body: string) =>
  `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006" xmlns:a="urn:other"><w:body>${body}</w:body></w:document>`;

export const docxOf = (body: string) =>
  zipOf([{ name: "word/document.xml", content: documentXml(body) }]);

/** One page for each text, in a Chinese font that is not embedded: reading it takes two CMaps. */
export const pdfOf = (pages: readonly string[], trailer = "") =>
  pdfOfObjects(pdfObjects(pages), trailer);

/** The objects from number 1: catalog, page tree, font, then each page and its content. */
export function pdfObjects(pages: readonly string[]): string[] {
  // Page n, counted from 0, is object 4 + 2n and its content 5 + 2n: two pages take 4 and 6, their
  // contents 5 and 7.
  const kids = pages.map((_, index) => `${4 + index * 2} 0 R`).join(" ");
  return [
    "<</Type/Catalog/Pages 2 0 R>>",
    `<</Type/Pages/Count ${pages.length}/Kids[${kids}]/MediaBox[0 0 600 800]/Resources<</Font<</F 3 0 R>>>>>>`,
    "<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UCS2-H/DescendantFonts[<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>/FontDescriptor<</Type/FontDescriptor/FontName/STSong-Light/Flags 6>>>>]>>",
    ...pages.flatMap((text, index) => [
      `<</Type/Page/Parent 2 0 R/Contents ${5 + index * 2} 0 R>>`,
      contentStream(text),
    ]),
  ];
}

export function pdfOfObjects(objects: readonly string[], trailer = ""): Uint8Array<ArrayBuffer> {
  let file = "%PDF-1.4\n";
  let references = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`;
  for (const [index, object] of objects.entries()) {
    // The offset is taken before the object is added: the first stands at 9, after the header
    // line. It counts characters, which equal bytes only as long as all of them fit Latin-1.
    references += `${String(file.length).padStart(10, "0")} 00000 n \n`;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
  }
  // `file.length` is read before the append, so `startxref` points at the `xref` table that begins
  // here.
  file += `${references}trailer\n<</Size ${objects.length + 1}/Root 1 0 R${trailer}>>\nstartxref\n${file.length}\n%%EOF`;
  return new Uint8Array(Buffer.from(file, "latin1"));
}

/** No password opens it, the empty one included. */
export const lockedPdf = () =>
  pdfOf(
    ["密"],
    `/ID[<01><01>]/Encrypt<</Filter/Standard/V 1/R 2/P -4/O<${"11".repeat(32)}>/U<${"22".repeat(32)}>>>`,
  );

function contentStream(text: string): string {
  // Two bytes a unit, high byte first, as UniGB-UCS2-H reads them: 一 is U+4E00 and becomes
  // `<4e00>`. `T*` then goes down by the leading of 5.
  const lines = text
    .split("\n")
    .map((line) => `<${Buffer.from(line, "utf16le").swap16().toString("hex")}> Tj T*`);
  const content = `BT /F 4 Tf 5 TL 20 780 Td ${lines.join(" ")} ET`;
  return pdfStream("/Filter/FlateDecode", deflateSync(content));
}

/**
 * Latin-1 turns each byte into one character and `pdfOfObjects` turns it back, so compressed data
 * survives the trip through strings and `Length` stays right.
 */
export const pdfStream = (entries: string, data: Buffer | string) =>
  `<<${entries}/Length ${data.length}>>\nstream\n${data.toString("latin1")}\nendstream`;

/** A first page with text, and a second whose content is 40 MiB of blanks. */
export function pdfBomb(filter = "/FlateDecode", compress = (data: Buffer) => deflateSync(data)) {
  const bomb = pdfStream(`/Filter${filter}`, compress(Buffer.alloc(40 * 2 ** 20, " ")));
  // Index 6 is object 7, the content of the second page. `compress` has to match `filter`.
  return pdfOfObjects(pdfObjects(["一", "二"]).with(6, bomb));
}

/**
 * Typed arrays use the machine's byte order and ZIP wants little-endian, so both helpers count on
 * a little-endian machine.
 */
const uint16 = (...values: number[]) => Buffer.from(Uint16Array.from(values).buffer);
const uint32 = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);
