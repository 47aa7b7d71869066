// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { html } from "./html";
import { patch } from "./patch";
import { problem, selectField, textField } from "./viral/controls";

test("a button that is not pressed says so, and other markup leaves false out", () => {
  // False is written out only after an `aria-` attribute's opening quote; in the title and between
  // the tags it becomes nothing.
  const text = (isOn: boolean) => `${html`<b aria-pressed="${isOn}" title="${false}">${isOn && "开"}</b>`}`;
  expect([true, false].map(text)).toEqual([
    '<b aria-pressed="true" title="">开</b>',
    '<b aria-pressed="false" title=""></b>',
  ]);
});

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
  // Only the focused element counts as typed into, which is why the region had to be attached to
  // the document.
  field.focus();
  field.value = "杯zi";
  // The name is still "杯", so the field's old and new default values agree and "杯zi" stays. The
  // new film comes first, which makes the kept one second.
  draw("<b>错</b>", ["b", "a"], "杯", "l");
  expect([document.activeElement, field.value, region.querySelector("select")!.value]).toEqual([
    field,
    "杯zi",
    "l",
  ]);
  // The error's tags were escaped, so they show as text and make no element.
  expect([region.querySelectorAll("video")[1] === film, region.querySelector("b")]).toEqual([true, null]);
  // Now the default value differs from the last drawing's, so the state wins over what was typed
  // although the field has the focus.
  draw("", ["a"], "改写过的", "l");
  expect([document.activeElement, field.value, region.querySelectorAll("li").length]).toEqual([
    field,
    "改写过的",
    1,
  ]);
});

test("surfaces that others paint and rows that change places stay the same elements", () => {
  const host = document.createElement("div");
  patch(
    host,
    html`<canvas data-own></canvas><ul><li data-key="a">A</li><li data-key="b"><input value="1"></li></ul>`,
  );
  const [surface, input] = [host.querySelector("canvas"), host.querySelector("input")!];
  // Stands for the painter's own change: the next markup has no width, and without `data-own` the
  // attribute would be removed.
  surface?.setAttribute("width", "9");
  patch(
    host,
    html`<p>neu</p><canvas data-own></canvas><ul><li data-key="b"><input value="2" type="text"></li><li data-key="c">C</li></ul>`,
  );
  expect(host.innerHTML).toBe(
    '<p>neu</p><canvas data-own="" width="9"></canvas><ul><li data-key="b"><input value="2" type="text"></li><li data-key="c">C</li></ul>',
  );
  // Row b moved up as row a went, and its input must be the same element with new attributes, not
  // a copy.
  expect([host.querySelector("canvas"), host.querySelector("input")]).toEqual([surface, input]);
  expect(input.value).toBe("2");
});
