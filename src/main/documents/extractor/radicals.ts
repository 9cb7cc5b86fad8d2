/* Typefaces draw a radical and the letter that looks like it with one glyph, and PDF writers name the radical. */

/** Each supplementary radical before the letter that Unicode calls its equivalent. */
const PAIRS = [
  "⺁厂⺂乛⺃乚⺄乙⺅亻⺆冂⺇𠘨⺈刀⺉刂⺊卜⺋㔾⺌小⺍小⺎兀⺏尣⺐尢⺑𡯂⺒巳⺓幺⺔彑⺕彐⺖忄⺗心⺘扌⺙攵⺛旡⺜日⺝月⺞歺⺟母⺠民⺡氵⺢氺⺣灬⺤爫⺥爫⺦丬⺧牛⺨犭⺩王",
  "⺪𤴔⺫目⺬示⺭礻⺮𥫗⺯糹⺰纟⺱罓⺲罒⺳㓁⺴冗⺵𦉫⺶羊⺷𦍌⺸𦍋⺹耂⺺肀⺻聿⺼肉⺽𦥑⺾艹⺿艹⻀艹⻁虎⻂衤⻃覀⻄西⻅见⻆角⻇𧢲⻈讠⻉贝⻊𧾷⻋车⻌辶⻍辶⻎辶⻏邑⻐钅⻑長",
  "⻒镸⻓长⻔门⻕𨸏⻖阝⻗雨⻘青⻙韦⻚页⻛风⻜飞⻝食⻞𩙿⻟飠⻠饣⻡𩠐⻢马⻣骨⻤鬼⻥鱼⻦鸟⻧卤⻨麦⻩黄⻪黾⻫斉⻬齐⻭歯⻮齿⻯竜⻰龙⻱龜⻲亀⻳龟",
].join("");
const LETTERS = new Map(
  [...PAIRS.matchAll(/../gu)].map(([pair]) => [pair.charAt(0), pair.slice(1)] as const),
);

/** The text as people type and search it. Unicode's own normal form knows the letters of the Kangxi radicals only. */
export const withRadicalsAsLetters = (text: string): string =>
  text
    .replaceAll("⼾", doorIn(text))
    // No radical, but Noto Sans CJK draws this rare letter and the everyday one for glue with one glyph too.
    .replaceAll("㬵", "胶")
    .replace(/[\u2e80-\u2fd5]/g, (radical) => LETTERS.get(radical) ?? radical.normalize("NFKC"));

/** The one radical that typefaces draw as another letter in each country: 客户, 客戶 and 神戸 are written with it. */
function doorIn(text: string): string {
  if (/[\u3040-\u30ff]/.test(text)) return "戸";
  const countOf = (letters: RegExp) => text.match(letters)?.length ?? 0;
  return countOf(/[們這國個會說為時對學]/g) > countOf(/[们这国个会说为时对学]/g) ? "戶" : "户";
}
