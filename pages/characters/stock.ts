import { servedAddress } from "../../common/addresses";
import { type ListedPortrait, PORTRAIT_SECTIONS } from "../../common/records/gallery";
import { asText, recordsOf } from "../../common/values";

const STOCK = "kelvo-gallery://asset/";

/** The people who come with the program. None when they cannot be read: the user's own are enough to go on. */
export async function stockPeople(): Promise<ListedPortrait[]> {
  const address = servedAddress(`${STOCK}data/portrait-zh.json`, location.port);
  const found = await fetch(address, { credentials: "include" })
    .then((reply) => reply.json())
    .catch(() => []);
  return recordsOf(found).flatMap((person) => {
    const [picture, small] = [asText(person.原图), asText(person.缩略图)];
    if (!picture && !small) return [];
    return {
      id: asText(person.id),
      标题: asText(person.标题) || asText(person.分区) || "人物参考",
      分区: PORTRAIT_SECTIONS.find((section) => section === person.分区) ?? PORTRAIT_SECTIONS[0],
      原图: STOCK + (picture || small),
      缩略图: STOCK + (small || picture),
      发长: asText(person.发长),
      发型名称: asText(person.发型名称),
      检索: asText(person.检索),
    };
  });
}
