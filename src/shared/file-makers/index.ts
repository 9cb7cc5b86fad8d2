/* What cameras and programs note in a file by themselves, and no page shows: who has made it, and where. */
import { decodeText } from "../charsets/index.ts";
import { decodePercents, distinct, oneLine } from "../values/index.ts";
import { decodeXml } from "../xml-text/index.ts";

/** As the library for pictures hands them over. */
interface StoredNotes {
  readonly exif?: Uint8Array;
  readonly xmp?: Uint8Array;
  readonly iptc?: Uint8Array;
}

export interface PhotoNotes {
  readonly hasPlace: boolean;
  /** Who took it, whose camera that was, and who holds the rights. */
  readonly makers: readonly string[];
}

const [CAMERA_DIRECTORY, GPS_DIRECTORY] = [0x8769, 0x8825];
const LATITUDE = 2;
const [ARTIST, COPYRIGHT, OWNER] = [0x013b, 0x8298, 0xa430];
/** As Windows writes it where somebody fills in a photo's properties, with two bytes for each letter. */
const AUTHOR_OF_WINDOWS = 0x9c9d;
const MAKERS_IN_XMP =
  /<(\w+:(?:creator|rights|Artist|Copyright|Owner|OwnerName|CameraOwnerName|Credit|CaptionWriter))\b[^>]*>(.*?)<\/\1>|\b\w+:(?:Artist|Copyright|OwnerName|CameraOwnerName|Credit|CaptionWriter)="([^"]*)"/gs;
/** By-line, credit, copyright, contact and writer of the caption. */
const MAKERS_IN_IPTC = [80, 110, 116, 118, 122];

export function readPhotoNotes({ exif, xmp, iptc }: StoredNotes): PhotoNotes {
  const inExif = exif ? readExif(exif) : { hasPlace: false, makers: [] };
  const text = xmp ? decodeText(xmp) : "";
  const inXmp = Array.from(text.matchAll(MAKERS_IN_XMP), ([, , element, attribute]) =>
    decodeXml((element ?? attribute ?? "").replace(/<[^>]*>/g, " ")),
  );
  const makers = [...inExif.makers, ...inXmp, ...(iptc ? makersInIptc(iptc) : [])];
  return {
    hasPlace: inExif.hasPlace || text.includes("GPSLatitude"),
    makers: distinct(makers.map((name) => oneLine(name.replaceAll("\0", " "))).filter(Boolean)),
  };
}

/** A small TIFF file, mostly behind a mark: directories of entries with 12 bytes each, in either order of bytes. Damaged ones tell nothing. */
function readExif(exif: Uint8Array): PhotoNotes {
  const tiff = exif.subarray(decodeText(exif.subarray(0, 4)) === "Exif" ? 6 : 0);
  const view = new DataView(tiff.buffer, tiff.byteOffset, tiff.byteLength);
  const isLittleEndian = decodeText(tiff.subarray(0, 2)) === "II";
  const numberAt = (place: number) => (place + 4 <= tiff.length ? view.getUint32(place, isLittleEndian) : 0);
  /** Where the value stands, and how many of its units there are. */
  const find = (directory: number, wanted: number) => {
    if (!directory || directory + 2 > tiff.length) return null;
    const end = directory + 2 + view.getUint16(directory, isLittleEndian) * 12;
    for (let entry = directory + 2; entry + 12 <= Math.min(end, tiff.length); entry += 12) {
      if (view.getUint16(entry, isLittleEndian) !== wanted) continue;
      const count = numberAt(entry + 4);
      return { count, value: numberAt(entry + 8), place: count > 4 ? numberAt(entry + 8) : entry + 8 };
    }
    return null;
  };
  const textAt = (directory: number, wanted: number): string => {
    const found = find(directory, wanted);
    if (!found) return "";
    const bytes = tiff.subarray(found.place, found.place + found.count);
    return wanted === AUTHOR_OF_WINDOWS ? new TextDecoder("utf-16le").decode(bytes) : decodeText(bytes);
  };
  const first = numberAt(4);
  const camera = find(first, CAMERA_DIRECTORY)?.value ?? 0;
  const latitude = find(find(first, GPS_DIRECTORY)?.value ?? 0, LATITUDE)?.value;
  return {
    // Degrees, minutes and seconds, each with its divisor. A phone that did not know the place may write zeros.
    hasPlace: latitude !== undefined && [0, 8, 16].some((part) => numberAt(latitude + part) > 0),
    makers: [
      ...[ARTIST, COPYRIGHT, AUTHOR_OF_WINDOWS].map((wanted) => textAt(first, wanted)),
      textAt(camera, OWNER),
    ],
  };
}

/** Each entry begins with 28, the number of its list and its own, and the length of its text. */
function makersInIptc(iptc: Uint8Array): string[] {
  const found: string[] = [];
  for (let place = iptc.indexOf(28); place >= 0; place = iptc.indexOf(28, place + 1)) {
    const [list = 0, entry = 0, high = 0, low = 0] = iptc.subarray(place + 1, place + 5);
    if (list !== 2 || !MAKERS_IN_IPTC.includes(entry)) continue;
    found.push(decodeText(iptc.subarray(place + 5, place + 5 + high * 256 + low)));
  }
  return found;
}

/** MP4 or MOV, behind the length of their first part. The photos of phones begin in nearly the same way, and a text with a letter. */
const FILM = /^[^ -\uffff].{3}(?:ftyp(?!hei|hev|mif|msf|avi[fs])|moov|wide|mdat|free|skip)/s;

export const isFilm = (content: Uint8Array): boolean =>
  FILM.test(new TextDecoder("latin1").decode(content.subarray(0, 12)));

/** As phones, drones and cameras write them into a film (ISO 6709): "+64.2231+011.4172/". */
const COORDINATES = /([+-]\d{2,6}(?:\.\d+)?)([+-]\d{3,7}(?:\.\d+)?)(?:[+-]\d+(?:\.\d+)?)?(?:CRS[\w:]+)?\//g;

/** An entry in a film's list: its length, its name or the number of that, and the length of its value. */
const ENTRY_IN_FILM = /.{4}(.{4}).{4}data.{8}/gs;
const MAKER_OF_FILM = /artist|author|copyright|^(?:©ART|©aut|cprt)$/;

/** `head` is the part of a film that describes it. */
export function readFilmNotes(head: Uint8Array): PhotoNotes {
  // A character for each byte.
  const text = new TextDecoder("latin1").decode(head);
  const view = new DataView(head.buffer, head.byteOffset, head.byteLength);
  const names = Array.from(text.matchAll(/mdta([\w.]+)/g), ([, name = ""]) => name);
  const listed = Array.from(text.matchAll(ENTRY_IN_FILM)).flatMap(({ 0: entry, 1: name = "", index }) => {
    if (!MAKER_OF_FILM.test(names[view.getUint32(index + 4) - 1] ?? name)) return [];
    const start = index + entry.length;
    return decodeText(head.subarray(start, start + view.getUint32(index + 8) - 16));
  });
  const xmp = head.subarray(text.indexOf("<x:xmpmeta"), text.indexOf("</x:xmpmeta>"));
  const inXmp = readPhotoNotes({ xmp });
  // A phone that did not know the place may write zeros.
  const isPlaced = Array.from(text.matchAll(COORDINATES)).some(([, latitude, longitude]) =>
    [latitude, longitude].some((part) => Number(part) !== 0),
  );
  return { hasPlace: inXmp.hasPlace || isPlaced, makers: distinct([...listed, ...inXmp.makers]) };
}

/** With its drive, its server or the folders of a Mac. */
const LOCAL_FILE = /^(?:file:(?:\/\/)?(?:\/(?=[a-z]:))?|(?=[a-z]:[\\/]|\\\\))(.*[\\/])([^\\/]+)$/i;

/** The folder in which a linked file lay on somebody's own disk, and its name. Null for any other address. */
export function localFileOf(address: string): { readonly folder: string; readonly name: string } | null {
  const [, folder, name] = LOCAL_FILE.exec(decodePercents(address)) ?? [];
  return folder && name ? { folder, name } : null;
}
