/** Of 256. The grain of an empty page is less, and print that a reader can see is more. */
const LEAST_CONTRAST = 20;
/** In pixels: a shadow or a sheet in uneven light changes more slowly. */
const SURROUNDINGS = 10;

/** The back of a scanned sheet. The recogniser finds a thousand letters in its grain, and takes longer than for a full one. */
export async function isBlank(picture: Buffer): Promise<boolean> {
  const { default: sharp } = await import("sharp");
  const { width = 0 } = await sharp(picture).metadata();
  const grey = sharp(picture).flatten({ background: "#ffffff" }).greyscale();
  // At half the size, grain evens out.
  const { data, info } = await grey
    .resize(Math.ceil(width / 2))
    .raw()
    .toBuffer({ resolveWithObject: true });
  const around = await sharp(data, { raw: info }).blur(SURROUNDINGS).greyscale().raw().toBuffer();
  return data.every((shade, at) => Math.abs((around[at] ?? 0) - shade) < LEAST_CONTRAST);
}
