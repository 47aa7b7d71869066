/** Shown in place of an entry page that reads as garbage. */
export const BROKEN_ENTRY_PAGE = `<!doctype html>
<html lang="zh-CN">
  <head>
    <meta charset="utf-8" />
    <title>剪辑台资源异常</title>
    <style>
      body {
        display: grid;
        min-height: 100vh;
        margin: 0;
        place-items: center;
        background: #efeff2;
        color: #1a1b20;
        font: 14px/1.7 "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC", sans-serif;
      }
      main {
        max-width: 460px;
        padding: 28px 32px;
        border-radius: 14px;
        background: #fff;
        box-shadow: 0 10px 28px rgb(20 20 40 / 9%);
      }
      h1 {
        margin: 0 0 12px;
        font-size: 18px;
      }
    </style>
  </head>
  <body>
    <main>
      <h1>剪辑台的程序文件读不出来</h1>
      <p>应用的程序包在运行期间被替换过，剪辑台因此读到了无效的数据。</p>
      <p>关掉应用重新打开即可恢复；画布项目会自动保存，不会丢。</p>
      <p>上面那条栏里也有「重启应用」按钮。</p>
    </main>
  </body>
</html>
`;
