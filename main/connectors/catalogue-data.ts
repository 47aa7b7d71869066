/** An outside application or service that the workbench knows how to connect. */
export interface ConnectorRow {
  /**
   * This is the key that joins a row to its entry in `MCP_TEMPLATES` and to the server of the same
   * id in `mcp.json`. It has to be lower case: `buildConnectorMcpEntry` lowers what it is asked
   * for before comparing, so "Unreal" finds "unreal", but a row with a capital in its id would not
   * be found.
   */
  id: string;
  /**
   * Changing this for display also changes what is looked for among the installed programs, unless
   * the row has `aliases`.
   */
  name: string;
  /**
   * A key of `CATEGORY_LABEL`; with an unknown one the probe shows "其他" and does not fail.
   */
  category: string;
  tagline: string;
  /** Where the program lies; absent for services. */
  exe?: readonly string[];
  /** What to look for among the installed programs; absent: the name. */
  aliases?: readonly string[];
  downloadUrl: string;
  /**
   * Absent counts as "download" in the probe. Playwright has "connect" although it also has `exe`
   * patterns, so this does not follow from `exe`.
   */
  integrationHint?: "download" | "connect";
  /**
   * These values are for display, apart from the port. What is written to `mcp.json` comes from
   * `MCP_TEMPLATES`, so a change of transport or address has to be made there as well.
   */
  mcp: {
    kind: "stdio" | "http";
    defaultPort: number;
    /**
     * Shown unless the row has a `downloadHint` and the local Playwright server is missing. That
     * check is about this one package, whichever row sets `downloadHint`.
     */
    hint: string;
    /** In its place when the program came without the server. */
    downloadHint?: string;
  };
}

export const CATEGORY_LABEL: Record<string, string> = {
  "3d": "三维设计",
  graphic: "平面设计",
  video: "影音制作",
  office: "办公协作",
  ecommerce: "电商营销",
  data: "数据研究",
  browser: "网页自动化",
  more: "更多分类",
};

/**
 * The probe returns its rows in this order, and the tests rely on Blender being first, Playwright
 * last and 14 rows in all. A new row also needs a template under the same id, or building its
 * entry ends in an error. In `exe` a star stands for the part of a folder or file name that
 * varies, such as a version.
 */
export const CONNECTOR_CATALOG: readonly ConnectorRow[] = [
  {
    id: "blender",
    name: "Blender",
    category: "3d",
    tagline: "把参考图、草图与模型素材转成可编辑 3D 场景，完成建模、材质、灯光和动画。",
    exe: [
      "{PF}/Blender Foundation/Blender*/blender.exe",
      "{PF86}/Steam/steamapps/common/Blender/blender.exe",
    ],
    downloadUrl: "https://www.blender.org/download/",
    mcp: {
      kind: "stdio",
      defaultPort: 9876,
      hint: "在 Blender 偏好设置 > 插件 > MCP 中启用插件，点击 Start MCP Bridge Server，并保持 Blender 开启；然后回到这里点击加号连接。",
    },
  },
  {
    id: "unreal",
    name: "Unreal Engine",
    category: "3d",
    tagline: "在 Unreal Engine 中搭建和编辑场景，调整对象布局、材质与环境参数。",
    exe: ["{PF}/Epic Games/UE_*/Engine/Binaries/Win64/UnrealEditor.exe"],
    downloadUrl: "https://www.unrealengine.com/download",
    mcp: {
      kind: "http",
      defaultPort: 8000,
      hint: "需要 Unreal Engine 5.7 或更高版本，开启内置 Model Context Protocol 插件后重开工程。",
    },
  },
  {
    id: "unity",
    name: "Unity",
    category: "3d",
    tagline: "在 Unity 编辑器里搭建 3D 场景与游戏原型，制作交互、物理效果、动画和界面。",
    exe: ["{PF}/Unity/Hub/Editor/*/Editor/Unity.exe", "{PF86}/Unity/Hub/Editor/*/Editor/Unity.exe"],
    downloadUrl: "https://unity.com/download",
    mcp: {
      kind: "stdio",
      defaultPort: 6400,
      hint: "打开 Window > MCP for Unity，把 transport 切到 Local (stdio)，桥接会在 6400 端口自动启动。",
    },
  },
  {
    id: "houdini",
    name: "Houdini",
    category: "3d",
    tagline: "创建可编辑的程序化模型与特效场景，调整几何、材质和模拟参数，输出镜头预演。",
    exe: ["{PF}/Side Effects Software/Houdini */bin/houdini.exe"],
    downloadUrl: "https://www.sidefx.com/download/",
    mcp: {
      kind: "http",
      defaultPort: 8100,
      hint: "打开 Houdini，MCP 插件会随 Houdini 自动启动并在 8100 端口运行 hwebserver。",
    },
  },
  {
    id: "touchdesigner",
    name: "TouchDesigner",
    category: "3d",
    tagline: "制作实时视觉与互动场景，将音频或现场信号映射为画面变化，交付可编辑工程。",
    exe: ["{PF}/Derivative/TouchDesigner*/bin/TouchDesigner.exe"],
    downloadUrl: "https://derivative.ca/download",
    mcp: {
      kind: "http",
      defaultPort: 9981,
      hint: "先下载并解压组件包，把 mcp_webserver_base.tox 拖入 TouchDesigner 项目的 /project1，让 WebServer DAT 运行在 9981 端口。",
    },
  },
  {
    id: "photoshop",
    name: "Photoshop",
    category: "graphic",
    tagline: "逐层编辑位图与合成，完成修图、抠像、合成与画面精修。",
    exe: ["{PF}/Adobe/Adobe Photoshop */Photoshop.exe"],
    downloadUrl: "https://www.adobe.com/products/photoshop.html",
    mcp: {
      kind: "http",
      defaultPort: 3001,
      hint: "打开 Adobe Photoshop 以连接，MCP 服务器会通过自动化控制 Photoshop。",
    },
  },
  {
    id: "illustrator",
    name: "Illustrator",
    category: "graphic",
    tagline: "编辑矢量图形与排版，制作标识、插画与印刷级版面。",
    exe: ["{PF}/Adobe/Adobe Illustrator */Support Files/Contents/Windows/Illustrator.exe"],
    downloadUrl: "https://www.adobe.com/products/illustrator.html",
    mcp: {
      kind: "http",
      defaultPort: 3002,
      hint: "打开 Adobe Illustrator 以连接，MCP 服务器会通过自动化控制 Illustrator。",
    },
  },
  {
    id: "figma",
    name: "Figma",
    category: "graphic",
    tagline: "读取与编辑设计稿，产出组件、页面与设计规范。",
    exe: ["{LOCALAPPDATA}/Figma/Figma.exe", "{PF}/Figma/Figma.exe"],
    downloadUrl: "https://www.figma.com/downloads/",
    mcp: {
      kind: "http",
      defaultPort: 3845,
      hint: "在 Figma 桌面端开启 Desktop MCP server（设置 > 安全 > 自动化），并保持目标文件打开。",
    },
  },
  {
    id: "after-effects",
    name: "After Effects",
    category: "video",
    tagline: "合成图层与动效，制作片头、转场、字幕与视觉包装。",
    exe: ["{PF}/Adobe/Adobe After Effects */Support Files/AfterFX.exe"],
    downloadUrl: "https://www.adobe.com/products/aftereffects.html",
    mcp: {
      kind: "http",
      defaultPort: 3003,
      hint: "打开 Adobe After Effects，在 窗口 > 扩展 中启用 MCP Bridge 面板，插件将自动连接。",
    },
  },
  {
    id: "nuke",
    name: "Nuke",
    category: "video",
    tagline: "节点式合成与抠像，完成镜头级的影视后期处理。",
    exe: ["{PF}/Nuke*/Nuke*.exe"],
    downloadUrl: "https://www.foundry.com/products/nuke/try-nuke",
    mcp: { kind: "http", defaultPort: 3004, hint: "打开 Nuke 并加载 MCP 桥接脚本后连接。" },
  },
  {
    id: "canva",
    name: "Canva",
    category: "graphic",
    tagline: "在线设计海报、演示与社媒图，读取与编辑 Canva 设计稿。",
    downloadUrl: "https://www.canva.com/",
    integrationHint: "connect",
    mcp: {
      kind: "http",
      defaultPort: 0,
      hint: "在浏览器登录 Canva 后点击连接，完成官方 MCP 授权即可使用。",
    },
  },
  {
    id: "fastmoss",
    name: "FastMoss",
    category: "ecommerce",
    tagline: "查询抖音电商榜单与商品数据，追踪带货趋势与达人变现。",
    downloadUrl: "https://www.fastmoss.com/",
    integrationHint: "connect",
    mcp: {
      kind: "http",
      defaultPort: 0,
      hint: "登录 FastMoss 账号后连接；未开放远程 MCP 时，把官方提供的 MCP 地址填入 mcp.json 的 url。",
    },
  },
  {
    id: "apify",
    name: "Apify",
    category: "data",
    tagline: "运行网页抓取与数据采集 Actor，把网页内容整理成结构化数据。",
    downloadUrl: "https://apify.com/",
    integrationHint: "connect",
    mcp: {
      kind: "http",
      defaultPort: 0,
      hint: "在 Apify 获取 API Token 后连接，官方远程 MCP 会带出你账号下的 Actor。",
    },
  },
  {
    id: "playwright",
    name: "Playwright MCP",
    category: "browser",
    tagline:
      "微软官方无障碍树（Accessibility Tree）浏览器自动化服务，适合后台长表单批量填写、复杂多步交互与文件上传。",
    exe: [
      "{PF}/nodejs/node.exe",
      "{LOCALAPPDATA}/Volta/bin/node.exe",
      "{LOCALAPPDATA}/fnm_multishells/*/node.exe",
    ],
    aliases: ["Node.js"],
    downloadUrl: "https://github.com/microsoft/playwright-mcp",
    integrationHint: "connect",
    mcp: {
      kind: "stdio",
      defaultPort: 0,
      hint: "已内置微软官方 @playwright/mcp 服务（自动持久化独立登录目录），点击连接即可秒连，无需等待 npx 下载；适合用无障碍树高速精准填写多字段长表单与上传文件。",
      downloadHint:
        "首次连接会用 npx 下载微软官方 @playwright/mcp 服务，需要联网和 Node.js 18 以上版本；适合用无障碍树高速精准填写多字段长表单与上传文件。",
    },
  },
];

/**
 * The builder reads a template in a fixed order: `managed` first, then type stdio, and what
 * remains becomes an address. Members of another branch are ignored, so a `profile` on an HTTP
 * template has no effect. `manual` is passed on in all three.
 */
interface EntryTemplate {
  /** The entry is the one of the server that the program brings. */
  managed?: true;
  /**
   * "streamableHttp" is written as it stands; `readEntry` lowers it to "streamablehttp" and so
   * reads the server as "http". Managed templates leave this out because their branch writes
   * "stdio" itself.
   */
  type?: "stdio" | "streamableHttp";
  /** Absent: the default port on this computer. */
  url?: string;
  /**
   * Absent becomes an empty command in the entry, as for Unity, where `manual` asks the user to
   * supply it.
   */
  command?: string;
  /**
   * The package name among Playwright's arguments is also how `resolveLocalPlaywrightMcpCommand`
   * recognises the entry and puts the local script in place of npx.
   */
  args?: readonly string[];
  /**
   * Milliseconds. When the entry is read back it is kept within 5000 and 120000, so 60000 stays as
   * it is; absent means the usual time.
   */
  initTimeoutMs?: number;
  /** The browser keeps its sign-ins in this folder of ours. */
  profile?: string;
  /** What only the user can fill in. */
  manual?: string;
}

const LOCAL: EntryTemplate = { type: "streamableHttp" };

/** What is written into `mcp.json` when a connector is first connected. */
export const MCP_TEMPLATES: Record<string, EntryTemplate> = {
  blender: { managed: true },
  unreal: LOCAL,
  houdini: LOCAL,
  touchdesigner: LOCAL,
  photoshop: LOCAL,
  illustrator: LOCAL,
  figma: LOCAL,
  "after-effects": LOCAL,
  nuke: LOCAL,
  canva: { type: "streamableHttp", url: "https://mcp.canva.com/mcp" },
  apify: { type: "streamableHttp", url: "https://mcp.apify.com/" },
  unity: {
    type: "stdio",
    manual: "把 Unity 里 Window > MCP for Unity 面板显示的 server 启动命令，填到 mcp.json 的 command",
  },
  fastmoss: {
    type: "stdio",
    manual: "FastMoss 未开放公开 MCP 端点时，把官方提供的 MCP 地址填到 mcp.json 的 url",
  },
  playwright: {
    type: "stdio",
    command: "npx",
    args: ["-y", "@playwright/mcp@latest"],
    initTimeoutMs: 60_000,
    profile: "playwright-mcp-profile",
  },
};
