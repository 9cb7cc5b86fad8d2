/*
 * Holds the words of the file dialogs in English, Chinese and Arabic and hands out one set for a
 * language tag. One interface fixes the entries, so a language that lacks one does not compile.
 * Plain entries are strings; where a name or a count goes into the text, the entry is a function,
 * so that each language decides where it stands. The sets are shared constants: callers with the
 * same language get the same object and must not change it.
 */
import type { Place, Problem } from "../../../services/dialog-protocol.ts";
import type { FileFilter } from "../../../types.ts";

/**
 * No entry is optional, so a new one has to be added here and in all three languages at once.
 */
export interface DialogTexts {
  chooseFile: string;
  chooseFolder: string;
  chooseAny: string;
  saveAs: string;
  open: string;
  choose: string;
  save: string;
  cancel: string;
  up: string;
  path: string;
  places: string;
  contents: string;
  name: string;
  fileType: string;
  newFolder: string;
  newestFirst: string;
  create: string;
  emptyFolder: string;
  nothingFits: string;
  onlyFiles: string;
  cutList: string;
  replaceTitle: (name: string) => string;
  replaceDetail: string;
  replace: string;
  /**
   * Gets the bare number. Each language words the text so that it needs no separate singular and
   * plural.
   */
  selected: (count: number) => string;
  /**
   * `NonNullable` takes the absent kind out of the keys, so a filter without a kind has no text
   * here. A kind added to `FileFilter` breaks the build until each language names it.
   */
  filter: Record<NonNullable<FileFilter["kind"]>, string>;
  /**
   * A drive has no fixed text, so callers must rule out that kind before they look up a place.
   */
  place: Record<Exclude<Place["kind"], "drive">, string>;
  /**
   * Keyed by the codes of the dialog protocol: a code added there must get its sentence in each
   * language.
   */
  problem: Record<Problem, string>;
}

/**
 * Also the fallback of `textsFor` for languages without a set of their own.
 */
const english: DialogTexts = {
  chooseFile: "Choose a file",
  chooseFolder: "Choose a folder",
  chooseAny: "Choose a file or folder",
  saveAs: "Save as",
  open: "Open",
  choose: "Choose",
  save: "Save",
  cancel: "Cancel",
  up: "Up one folder",
  path: "Folder path",
  places: "Places",
  contents: "Folder contents",
  name: "Name",
  fileType: "File type",
  newFolder: "New folder",
  newestFirst: "Newest first",
  create: "Create",
  emptyFolder: "This folder is empty.",
  nothingFits: "Nothing here can be chosen.",
  onlyFiles: "There are only files in here. You can choose the folder itself.",
  cutList: "This folder holds more than is listed. Type a path above to reach the rest.",
  // The name goes in unchanged: `a.txt` gives Replace “a.txt”?
  replaceTitle: (name) => `Replace “${name}”?`,
  replaceDetail: "A file with this name already exists in the folder. Its content will be lost.",
  replace: "Replace",
  selected: (count) => `${count} selected`,
  filter: {
    supported: "Supported documents",
    images: "Images",
    documents: "Documents",
    code: "Code",
    all: "All files",
  },
  place: {
    home: "Home",
    desktop: "Desktop",
    documents: "Documents",
    pictures: "Pictures",
    downloads: "Downloads",
    computer: "Computer",
  },
  problem: {
    missing: "This path does not exist.",
    denied: "You are not allowed to do this here.",
    exists: "This name is already taken.",
    "is-folder": "This is a folder, not a file.",
    "not-folder": "This is not a folder.",
    "bad-name": "This name cannot be used.",
    failed: "That did not work. Please try again.",
  },
};

/**
 * Written in simplified characters, and used for every tag that starts with the subtag `zh`,
 * `zh-TW` included.
 */
const chinese: DialogTexts = {
  chooseFile: "选择文件",
  chooseFolder: "选择文件夹",
  chooseAny: "选择文件或文件夹",
  saveAs: "另存为",
  open: "打开",
  choose: "选择",
  save: "保存",
  cancel: "取消",
  up: "上一级文件夹",
  path: "文件夹路径",
  places: "位置",
  contents: "文件夹内容",
  name: "名称",
  fileType: "文件类型",
  newFolder: "新建文件夹",
  newestFirst: "最新的在前",
  create: "创建",
  emptyFolder: "此文件夹为空。",
  nothingFits: "这里没有可选择的内容。",
  onlyFiles: "此文件夹中只有文件。你可以选择此文件夹本身。",
  cutList: "此文件夹中的内容未全部列出。请在上方输入路径以访问其余内容。",
  replaceTitle: (name) => `要替换“${name}”吗？`,
  replaceDetail: "此文件夹中已有同名文件，其内容将丢失。",
  replace: "替换",
  selected: (count) => `已选择 ${count} 项`,
  filter: {
    supported: "支持的文档",
    images: "图片",
    documents: "文档",
    code: "代码",
    all: "所有文件",
  },
  place: {
    home: "主文件夹",
    desktop: "桌面",
    documents: "文档",
    pictures: "图片",
    downloads: "下载",
    computer: "计算机",
  },
  problem: {
    missing: "此路径不存在。",
    denied: "你没有在此处执行此操作的权限。",
    exists: "此名称已被使用。",
    "is-folder": "这是文件夹，不是文件。",
    "not-folder": "这不是文件夹。",
    "bad-name": "无法使用此名称。",
    failed: "操作未成功，请重试。",
  },
};

const arabic: DialogTexts = {
  chooseFile: "اختيار ملف",
  chooseFolder: "اختيار مجلد",
  chooseAny: "اختيار ملف أو مجلد",
  saveAs: "حفظ باسم",
  open: "فتح",
  choose: "اختيار",
  save: "حفظ",
  cancel: "إلغاء",
  up: "المجلد الأعلى",
  path: "مسار المجلد",
  places: "الأماكن",
  contents: "محتويات المجلد",
  name: "الاسم",
  fileType: "نوع الملف",
  newFolder: "مجلد جديد",
  newestFirst: "الأحدث أولًا",
  create: "إنشاء",
  emptyFolder: "هذا المجلد فارغ.",
  nothingFits: "لا يوجد هنا ما يمكن اختياره.",
  onlyFiles: "لا يوجد هنا سوى ملفات. يمكنك اختيار المجلد نفسه.",
  cutList: "يحتوي هذا المجلد على أكثر مما هو معروض. اكتب مسارًا في الأعلى للوصول إلى الباقي.",
  replaceTitle: (name) => `هل تريد استبدال «${name}»؟`,
  replaceDetail: "يوجد ملف بهذا الاسم في المجلد. سيُفقد محتواه.",
  replace: "استبدال",
  // Arabic nouns change their form with the number. With the count after a colon, one text fits 1,
  // 2 and 11 alike.
  selected: (count) => `المحدد: ${count}`,
  filter: {
    supported: "المستندات المدعومة",
    images: "الصور",
    documents: "المستندات",
    code: "الشيفرة",
    all: "كل الملفات",
  },
  place: {
    home: "المجلد الرئيسي",
    desktop: "سطح المكتب",
    documents: "المستندات",
    pictures: "الصور",
    downloads: "التنزيلات",
    computer: "الحاسوب",
  },
  problem: {
    missing: "هذا المسار غير موجود.",
    denied: "ليس لديك إذن للقيام بذلك هنا.",
    exists: "هذا الاسم مستخدم بالفعل.",
    "is-folder": "هذا مجلد وليس ملفًا.",
    "not-folder": "هذا ليس مجلدًا.",
    "bad-name": "لا يمكن استخدام هذا الاسم.",
    failed: "لم تنجح العملية. حاول مرة أخرى.",
  },
};

/**
 * Goes by the first subtag alone, in upper or lower case: `ar-EG` gives Arabic, `fr` and an empty
 * tag give English.
 */
export function textsFor(language: string): DialogTexts {
  // The word boundary keeps longer codes out: `zh` and `zh-CN` match, `zha` does not. An
  // underscore counts as part of the word, so tags must use hyphens.
  if (/^zh\b/i.test(language)) return chinese;
  return /^ar\b/i.test(language) ? arabic : english;
}
