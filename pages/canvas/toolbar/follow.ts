/**
 * Makes an element's content what the markup says, touching only what differs: whoever types keeps the caret, a
 * picture is not loaded again, and a pressed element stays under the pointer. Elements with `data-key` are recognised
 * when they change places; those with `data-own` belong to whoever paints them and are left alone.
 */
export function follow(host: Element, markup: string) {
  const template = document.createElement("template");
  template.innerHTML = markup;
  followChildren(host, template.content);
}

const markOf = (node: Node) =>
  node instanceof Element ? (node.getAttribute("data-key") ?? node.classList[0]) : undefined;
const isSame = (a: Node, b: Node) => a.nodeName === b.nodeName && markOf(a) === markOf(b);

function followChildren(old: Element, next: ParentNode) {
  let at: ChildNode | null = old.firstChild;
  for (const wanted of [...next.childNodes]) {
    let known = at;
    while (known && !isSame(known, wanted)) known = known.nextSibling;
    if (known === at) at = at?.nextSibling ?? null;
    else if (known) old.insertBefore(known, at);
    if (known) followNode(known, wanted);
    else old.insertBefore(wanted, at);
  }
  while (at) {
    const rest: ChildNode | null = at.nextSibling;
    at.remove();
    at = rest;
  }
}

function followNode(old: ChildNode, next: ChildNode) {
  if (!(old instanceof Element && next instanceof Element)) {
    if (old.nodeValue !== next.nodeValue) old.nodeValue = next.nodeValue;
    return;
  }
  if (next.hasAttribute("data-own")) return;
  for (const { name } of [...old.attributes]) if (!next.hasAttribute(name)) old.removeAttribute(name);
  for (const { name, value } of next.attributes)
    if (old.getAttribute(name) !== value) old.setAttribute(name, value);
  if (old instanceof HTMLTextAreaElement) followValue(old, next.textContent ?? "");
  else if (old instanceof HTMLInputElement) {
    old.checked = next.hasAttribute("checked");
    followValue(old, next.getAttribute("value") ?? "");
  } else followChildren(old, next);
  if (old instanceof HTMLSelectElement) old.value = (next as HTMLSelectElement).value;
}

/** The draft may hold a cleaned version of what is being typed; the field shows it once the user has left. */
function followValue(field: HTMLInputElement | HTMLTextAreaElement, value: string) {
  if (field !== document.activeElement && field.value !== value) field.value = value;
}
