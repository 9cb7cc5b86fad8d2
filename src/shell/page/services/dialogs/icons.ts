/*
 * Looks up a drawing by name and hands it to lit-html as inline SVG. The `?raw` imports deliver
 * each SVG as text, so an icon becomes part of the dialog's own markup and takes its size and
 * colour from the style sheet there.
 */
import { unsafeHTML } from "lit-html/directives/unsafe-html.js";
import arrowUp from "lucide-static/icons/arrow-up.svg?raw";
import newestFirst from "lucide-static/icons/calendar-arrow-down.svg?raw";
import chevronDown from "lucide-static/icons/chevron-down.svg?raw";
import alert from "lucide-static/icons/circle-alert.svg?raw";
import question from "lucide-static/icons/circle-question-mark.svg?raw";
import download from "lucide-static/icons/download.svg?raw";
import file from "lucide-static/icons/file.svg?raw";
import fileText from "lucide-static/icons/file-text.svg?raw";
import folder from "lucide-static/icons/folder.svg?raw";
import folderPlus from "lucide-static/icons/folder-plus.svg?raw";
import hardDrive from "lucide-static/icons/hard-drive.svg?raw";
import house from "lucide-static/icons/house.svg?raw";
import image from "lucide-static/icons/image.svg?raw";
import info from "lucide-static/icons/info.svg?raw";
import monitor from "lucide-static/icons/monitor.svg?raw";
import warning from "lucide-static/icons/triangle-alert.svg?raw";

/**
 * The message dialog passes its `kind` as a key, so a new kind needs an entry here.
 */
const drawings = {
  arrowUp,
  chevronDown,
  file,
  folder,
  folderPlus,
  home: house,
  desktop: monitor,
  documents: fileText,
  pictures: image,
  downloads: download,
  computer: hardDrive,
  drive: hardDrive,
  info,
  newestFirst,
  question,
  warning,
  error: alert,
};

export function icon(name: keyof typeof drawings): unknown {
  // A plain string in a template would be escaped and show its source. Only the constant strings
  // above may take this way.
  return unsafeHTML(drawings[name]);
}
