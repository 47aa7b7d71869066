export const SCRIPT_STYLES = {
  "daily-story": {
    label: "日常治愈型",
    guide: "前3秒落在一个具体生活动作 → 中段把生活细节与造像光影接镜 → 结尾把祝福送到正在经历这件事的人。",
  },
  "pain-hook": {
    label: "痛点拦截型",
    guide: "前3秒强视觉留人点破当下处境 → 中段精准共情压力与不易 → 结尾沉稳定格给情绪托底与具象祝愿。",
  },
  "zen-wisdom": {
    label: "禅意金句型",
    guide: "前3秒用意象隐喻起手 → 中段一句通透转念化解执念 → 结尾以轻缓祝福收束留白。",
  },
  "ritual-node": {
    label: "节点仪式型",
    guide:
      "前3秒点明节气、初一十五、重要节点或家人对象 → 中段聚焦法器与光影微动 → 结尾给出适合转发亲友的直白祝愿。",
  },
  "direct-voice": {
    label: "第一视角开示",
    guide: "前3秒角色面向镜头开启对话或递出信物 → 中段温和体察近况与努力 → 结尾亲口送上笃定踏实的祝愿。",
  },
};

/** Its angles share who they are for, the place, and the two beats that make them 30 and 45 seconds long. */
export function scene(
  key: string,
  styleKey: keyof typeof SCRIPT_STYLES,
  [recipient, setting]: string[],
  extra: [string, string],
  angles: string,
) {
  // An angle is a line "title|hook|development|closing". Histories know it by its place: add new ones at the end.
  const lines = angles.trim().split(/\s*\n\s*/);
  return {
    key,
    styleKey,
    recipient,
    setting,
    extra,
    angles: lines.map((line, index) => [`a${index + 1}`, ...line.split("|")]),
  };
}

export type BlessingScene = ReturnType<typeof scene>;
