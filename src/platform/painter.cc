/*
 * Draws a picture in two passes: the first program draws from the picture's texture into a second
 * texture, and the finishing program draws from both into the window. The method prepare must
 * succeed before draw is called, and the caller fills the texture that picture names. The second
 * texture is made anew when the size changes. All calls and the destructor need the same OpenGL
 * context to be current.
 */
#include "platform/painter.h"
#include <epoxy/gl.h>

namespace platform {
namespace {

using images::Size, images::redraw_shaders;

// Adds a part to the program, or says what the driver dislikes about it.
Result<> compile(GLuint program, GLenum kind, const char* source) {
    const GLuint shader = glCreateShader(kind);
    glShaderSource(shader, 1, &source, nullptr);
    glCompileShader(shader);
    glAttachShader(program, shader);
    // It is only marked here: OpenGL keeps an attached shader until its program is deleted, so its
    // status and log can still be read below.
    glDeleteShader(shader);                                   // with the program
    GLint is_good = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &is_good);
    if (is_good) return {};
    char said[1'024] = "";
    glGetShaderInfoLog(shader, sizeof said, nullptr, said);
    return fail(std::string("Failed to compile upscaler HLSL shader: ") + said);
}

Result<> link(GLuint program, const char* source) {
    TRY(compile(program, GL_VERTEX_SHADER, redraw_shaders.triangle));
    TRY(compile(program, GL_FRAGMENT_SHADER, source));
    glLinkProgram(program);
    GLint is_good = 0;
    glGetProgramiv(program, GL_LINK_STATUS, &is_good);
    return is_good ? Result<>() : fail("Shader compiler returned an empty bytecode blob.");
}

struct Uniforms {
    GLuint program;
    // A name that the program does not use gives -1, and OpenGL ignores values set there.
    GLint at(const char* name) const { return glGetUniformLocation(program, name); }
    void set(const char* name, int value) const { glUniform1i(at(name), value); }
    void set(const char* name, float value) const { glUniform1f(at(name), value); }
    void set(const char* name, const Size& size) const { glUniform2f(at(name), float(size.width), float(size.height)); }
};

}

Painter::~Painter() {
    // The vertex array is the first thing that prepare makes, so zero means that there is nothing
    // to delete.
    if (!corners) return;
    glDeleteProgram(edges);
    glDeleteProgram(finish);
    glDeleteTextures(2, textures);
    glDeleteFramebuffers(1, &frame);
    glDeleteVertexArrays(1, &corners);
}

Result<> Painter::prepare() {
    if (epoxy_gl_version() < 30) return fail("Direct3D 11 device unavailable.");
    // It holds no vertex data, but a core profile draws nothing without one bound.
    glGenVertexArrays(1, &corners);
    glBindVertexArray(corners);
    glGenFramebuffers(1, &frame);
    glGenTextures(2, textures);
    for (const GLuint texture : textures) {
        glBindTexture(GL_TEXTURE_2D, texture);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    }
    // The number is stored before linking, so the destructor also deletes a program that failed.
    TRY(link(edges = glCreateProgram(), redraw_shaders.edges));
    return link(finish = glCreateProgram(), redraw_shaders.finish);
}

void Painter::make_room(const Size& size) {
    // The new size is stored in the same step. The frame must be bound already, as the texture is
    // attached to it below.
    if (std::exchange(room, size) == size) return;
    glBindTexture(GL_TEXTURE_2D, textures[1]);
    // Sharpening makes the error of a rounded colour eight times as large: with the usual eight bits that would show.
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA16, GLsizei(size.width), GLsizei(size.height), 0, GL_RGBA, GL_UNSIGNED_SHORT,
                 nullptr);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, textures[1], 0);
}

void Painter::draw(const Size& size, bool is_upside_down, const images::Look& look) {
    glBindFramebuffer(GL_FRAMEBUFFER, frame);
    make_room(size);
    glViewport(0, 0, GLsizei(size.width), GLsizei(size.height));
    for (const GLuint program : {edges, finish}) {
        const Uniforms uniforms{program};
        glUseProgram(program);
        uniforms.set("size", size);
        uniforms.set("isUpsideDown", is_upside_down);
    }
    // Must follow make_room, which may have left the other texture bound here.
    glBindTexture(GL_TEXTURE_2D, textures[0]);
    glUseProgram(edges);
    glDrawArrays(GL_TRIANGLES, 0, 3);

    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    glUseProgram(finish);
    const Uniforms uniforms{finish};
    // The picture stays on unit 0, where samplers start out, and the first pass's result is read
    // from unit 1.
    uniforms.set("traced", 1);
    uniforms.set("split", look.split);
    uniforms.set("sharpness", look.sharpness);
    uniforms.set("grading", look.grading);
    uniforms.set("localTone", look.local_tone);
    uniforms.set("structure", look.structure);
    uniforms.set("protection", look.protection);
    glActiveTexture(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, textures[1]);
    // Unit 0 is made active again, because make_room and the next draw bind their textures there.
    glActiveTexture(GL_TEXTURE0);
    glDrawArrays(GL_TRIANGLES, 0, 3);
}

}
