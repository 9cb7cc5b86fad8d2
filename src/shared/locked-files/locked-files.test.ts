import { expect, test } from "vitest";
import { passwordsIn } from "./index.ts";

test.each([
  ["Kennwort ist 4711.", "4711"],
  ["Der Kontoauszug (Passwort:Sommer-24!) liegt im Ordner", "Sommer-24!"],
  ["It opens with “blue cat 7”, as always", "blue cat 7"],
  ["Das Kennwort: blaue Katze 7", "blaue Katze 7"],
  ["密码是abc123，谢谢", "abc123"],
  ["再弄份带密码的总表给镇里，密码青石沟2027，别把那页带上", "青石沟2027"],
  ["总表加密码青石沟2027发给镇里", "青石沟2027"],
  ["パスワードは青い猫です。「青い猫」", "青い猫"],
  [`密码青石沟，谢谢\n${"发出选票606张，都收回来了。\n".repeat(15)}`, "青石沟"],
  ["كلمة المرور هي سلام٧", "سلام٧"],
  ["Use `k!9(x)_`.", "k!9(x)_"],
  ["Das Kennwort ist mein Geburtsdatum, der 14.3.1958", "14031958"],
  ["It is my birthday, 14/03/58.", "140358"],
  [`Kennwort 0815\n${"word ".repeat(50)}`, "0815"],
])("%s", (text, password) => {
  expect(passwordsIn(text)).toContain(password);
});
