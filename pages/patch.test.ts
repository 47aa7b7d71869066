// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { html } from "./html";
import { patch } from "./patch";
import { problem, selectField, textField } from "./viral/controls";

test("a redraw leaves a field that is typed into and a film in their places, and follows the state elsewhere", () => {
  const region = document.body.appendChild(document.createElement("div"));
  const draw = (error: string, films: string[], name: string, size: string) =>
    patch(
      region,
      html`${problem(error)}${textField("名", "name", name)}${selectField(
        "大小",
        "size",
        [
          ["s", "小"],
          ["l", "大"],
        ],
        size,
      )}
        <ul>${films.map((id) => html`<li data-key="${id}"><video src="${id}"></video></li>`)}</ul>`,
    );
  draw("", ["a"], "杯", "s");
  const [field, film] = [region.querySelector("input")!, region.querySelector("video")];
  field.focus();
  field.value = "杯zi";
  draw("<b>错</b>", ["b", "a"], "杯", "l");
  expect([document.activeElement, field.value, region.querySelector("select")!.value]).toEqual([
    field,
    "杯zi",
    "l",
  ]);
  expect([region.querySelectorAll("video")[1] === film, region.querySelector("b")]).toEqual([true, null]);
  draw("", ["a"], "改写过的", "l");
  expect([document.activeElement, field.value, region.querySelectorAll("li").length]).toEqual([
    field,
    "改写过的",
    1,
  ]);
});
