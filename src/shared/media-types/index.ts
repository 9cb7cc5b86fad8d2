import mime from "mime";

export const UNKNOWN_MEDIA_TYPE = "application/octet-stream";

/** The package has "x-" names for these, which players and model services don't all take. */
const PREFERRED_NAMES: ReadonlyMap<string, string> = new Map([
  ["video/x-m4v", "video/mp4"],
  ["audio/x-flac", "audio/flac"],
]);

/**
 * The media type of a path, a file name or an extension with its dot. It knows a thousand extensions (".ts" is a
 * video), so a caller that decides what a file may be used for keeps a list of the extensions that it means.
 */
export function mediaTypeOf(name: string): string {
  const extension = /\.(\w+)$/.exec(name)?.[1];
  const type = (extension && mime.getType(extension)) || UNKNOWN_MEDIA_TYPE;
  return PREFERRED_NAMES.get(type) ?? type;
}
