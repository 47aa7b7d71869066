/** English, then Chinese. */
export const TEXTS = {
  pageTitle: ["Audiobook Voice Preview", "有声书音色预览"],
  subtitle: [
    "Pick a voice from the dropdown, press play to preview. Submit when satisfied.",
    "从下拉菜单选择音色，点击播放试听。满意后点击确认。",
  ],
  voiceTip: [
    "<b>Tip:</b> Character voices should contrast clearly with the narrator (different timbre, pitch, speaking style) so listeners can tell narration from dialogue. Alternate playback between narrator and characters to confirm the contrast is noticeable.",
    "<b>选音提示：</b>角色音色与旁白音色应有较大对比度（音色、音高、语速风格不同），听众才能清晰区分叙述和对话。建议交替播放旁白与角色音色，确认差异足够明显。",
  ],
  globalSettings: ["Global Settings", "全局设置"],
  pauseDensity: ["Pause Density", "停顿密度"],
  sparse: ["Sparse", "疏"],
  medium: ["Medium", "中"],
  dense: ["Dense", "密"],
  narratorVoice: ["Narrator Voice", "旁白音色"],
  characterVoices: ["Character Voices ({count} characters)", "角色音色（{count} 个角色）"],
  narrator: ["Narrator", "旁白"],
  character: ["Character", "角色"],
  voice: ["Voice", "音色"],
  speed: ["Speed", "语速"],
  volume: ["Volume", "音量"],
  slowerPlease: ["🐢 Slower", "🐢 慢一点"],
  justRight: ["✓ Just right", "✓ 刚好"],
  fasterPlease: ["Faster ⚡", "⚡ 快一点"],
  tooQuiet: ["🔈 Louder", "🔈 大一点"],
  goodVol: ["✓ Good", "✓ 合适"],
  tooLoud: ["Quieter 🔊", "🔊 小一点"],
  addNote: ["+ Add note", "+ 添加备注"],
  notePlaceholder: ["e.g. too deep, try a younger voice...", "例如：声音太沉，换一个更年轻的..."],
  feedbackPlaceholder: [
    "General feedback (optional)... leave blank to confirm current selections",
    "整体反馈（可选）… 留空则确认当前选择",
  ],
  submit: ["✓ Confirm & Continue", "✓ 确认并继续"],
  submitted: ["Confirmed! Closing shortly...", "已确认！窗口即将关闭..."],
  submitFailed: ["Submission failed: ", "提交失败: "],
  audiobook: ["Audiobook", "有声书"],
};

export type TextKey = keyof typeof TEXTS;

export const say = (key: TextKey) => TEXTS[key][document.documentElement.lang === "zh-CN" ? 1 : 0];
