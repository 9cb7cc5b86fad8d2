/* A check answers its finding, or an empty text. What it cannot verify is no finding. */

export const PLUGIN_WORDING = {
  json: (file: string, message: string) => `Invalid JSON in ${file}: ${message}`,
  javaScript: (file: string, output: string) => `Syntax error in ${file}:\n${output}`,
  python: (file: string, output: string) => `Python syntax error in ${file}:\n${output}`,
  wrongHeader: (file: string, extension: string) =>
    `File ${file} does not look like a valid ${extension} (wrong header). Regenerate it properly.`,
  mediaMissing: (file: string) => `generated_media declares ${file} but it does not exist.`,
  mediaEmpty: (file: string) => `generated_media file is empty: ${file}.`,
  notImage: (file: string) => `${file} declared image but is not a valid image.`,
  notAudio: (file: string, type: string) => `${file} declared ${type} but is not valid audio.`,
  notVideo: (file: string) => `${file} declared video but is not valid video.`,
};

/** The findings that the plug-in and the command hook put differently. */
export type Wording = typeof PLUGIN_WORDING;
