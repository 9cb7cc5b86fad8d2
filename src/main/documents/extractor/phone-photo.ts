/** As phones store photos. Neither browsers nor models read that. */
export async function phonePhotoToJpeg(bytes: Buffer): Promise<Buffer> {
  const { default: libheif } = await import("libheif-js/wasm-bundle.js");
  const [photo] = new libheif.HeifDecoder().decode(bytes);
  if (!photo) throw new Error("The photo is damaged.");
  const [width, height] = [photo.get_width(), photo.get_height()];
  // Four bytes a pixel, so 4000 by 3000 pixels take 48,000,000.
  const data = new Uint8ClampedArray(width * height * 4);
  // Fills `data` in place and answers through a callback, so the pixels count only once this
  // resolves.
  const isShown = await new Promise((resolve) => photo.display({ data, width, height }, resolve));
  if (!isShown) throw new Error("The photo is damaged.");
  const { default: sharp } = await import("sharp");
  // Raw pixels have no header to tell their size, and JPEG has no alpha channel.
  return await sharp(data, { raw: { width, height, channels: 4 } })
    .flatten()
    .jpeg({ quality: 92 })
    .toBuffer();
}
