/**
 * Holds the help text that is printed when the command is missing, unknown or a help flag. It is
 * text alone: the flags and defaults it states are read and applied by the commands themselves, so
 * a changed default there, such as the width of 480, must be changed here as well.
 */
export const USAGE = `video-shots — video-shots skill 的确定性工具（拉片）

  所有命令都认 --lang zh|en（默认中文）：门的名字、违规信息、命令行输出跟着切

  seed <video> [--threshold 0.3] [--min 0.3] [--track track.json] [--title 片名]
      场景检测 + 运动曲线 → 工作底稿 shots.json（stdout）。切点和时长在这一步定死。
      --track 另存运动曲线（validate 的 motion 门要它）；--no-motion 跳过运动测量

  frames <shots.json> --video <video> [--dir frames] [--width 480] [--single]
      每镜抽关键帧：<dir>/S01a.jpg（起手 15%）+ S01b.jpg（收尾 85%，--single 不抽）

  sheet <shots.json> [--dir frames] [--cols 5] [--rows 5] [--out sheets] [--pick a|b]
      把关键帧拼成联系表（行优先，S01 在左上），一张图看 25 个镜头。
      a 表和 b 表对照着看，一眼能看出哪些镜头的取景变了 = 运镜

  recut <shots.json> [--split <秒>]... [--merge <秒>]... [--track track.json]
      补刀 / 并刀 → 新的 shots.json（stdout）。自动重编号、重算时长与实测运动；
      边界没动的镜头标注原样保留，被拆被并的清空标注并在 note 里写明出身

  validate <shots.json> [--track track.json] [--frames <dir>]
      15 道质量门，全是代码。有违规退出码 1

  render <shots.json> --md|--html [--track track.json] [--frames <dir>] [--lang zh|en] [--video <路径>]
      Markdown 镜头表 / 单页报告（stdout）。--video 给报告里的播放器指原片
      （相对报告文件的路径，默认用 JSON 里的 source；播放器也能现场选本地文件）`;
